#!/usr/bin/python3
"""Writes queries.tsv: a table, random queries, and the rows that SQLite returns for them.

Lines of the table:   identifier, i, r, s, d (a day number, 43831 is 2020-01-01), x, y; empty for null
Lines of the queries: where clause, identifiers or "-", envelope or "-", identifiers found

date, value_of, test and clause return two texts with the same meaning: for us, and for SQLite.
"""
import os
import random
import sqlite3

random.seed(20)
ROWS = 60
WORDS = ["", "ash", "Ash", "beech", "be_ch", "it's", "100%", "élan", "zoo"]


def maybe(value):
    return None if random.random() < 0.15 else value


rows = [
    (k, maybe(random.randint(-5, 9)), maybe(random.randint(-20, 20) / 8), maybe(random.choice(WORDS)),
     maybe(43831 + random.randint(0, 40) / 4), random.randint(0, 40) / 4, random.randint(0, 40) / 4)
    for k in range(ROWS)
]


def text(value):
    return "'" + value.replace("'", "''") + "'"


def number():
    return random.choice([str(random.randint(-6, 10)), str(random.randint(-20, 20) / 8), "1e0"])


def date():
    """Returns the same moment for our clause and for SQLite, which has no date type."""
    quarter = random.randint(0, 40)
    day, hour = 1 + quarter // 4, quarter % 4 * 6
    ours = f"TIMESTAMP '2020-01-{day:02} {hour:02}:00:00'" if hour else f"DATE '2020-01-{day:02}'"
    return ours, str(43831 + quarter / 4)


def value_of(kind):
    if kind == "d":
        return date()
    literal = text(random.choice(WORDS)) if kind == "s" else number()
    return literal, literal


def test():
    column = random.choice(["i", "r", "s", "d", "OBJECTID", "i", "r", "s"])
    kind = random.randint(0, 9)
    negation = random.choice(["", "NOT "])
    if kind < 4:
        ours, theirs = value_of(column)
        comparison = f"{column} {random.choice(['=', '<>', '!=', '<', '<=', '>', '>='])} "
        return comparison + ours, comparison + theirs
    if kind == 4:
        return (f"{column} IS {negation}NULL",) * 2
    if kind == 5:
        values = [value_of(column) for _ in range(random.randint(1, 4))]
        return tuple(f"{column} {negation}IN ({', '.join(v[side] for v in values)})" for side in (0, 1))
    if kind == 6:
        low, high = value_of(column), value_of(column)
        return tuple(f"{column} {negation}BETWEEN {low[side]} AND {high[side]}" for side in (0, 1))
    if kind == 7:
        pattern = random.choice(["%", "a%", "%s%", "_sh", "be_ch", "%'%", "%%", "_lan", "%e%h", ""])
        return (f"{random.choice(['s', 'LOWER(s)', 'upper(s)'])} {negation}LIKE {text(pattern)}",) * 2
    if kind == 8:
        return (f"i {random.choice(['=', '<', '>='])} {random.choice(['r', '-r', '-i', 'OBJECTID'])}",) * 2
    function, inner = random.choice(["MIN", "MAX"]), random.choice(["", " WHERE i > 2", " WHERE s IS NULL AND i < 0"])
    return (f"{random.choice('ir')} {random.choice(['=', '<>'])} (SELECT {function}(r) FROM T{inner})",) * 2


def clause(depth=0):
    if depth > 3 or random.random() < 0.4:
        return test()
    kind = random.randint(0, 2)
    a, b = clause(depth + 1), clause(depth + 1)
    if kind == 2:
        return tuple(f"NOT ({part})" for part in a)
    word = ["AND", "OR"][kind]
    left, right = random.choice([("", ""), ("(", ")")])
    return tuple(f"{left}{x}{right} {word} {y}" for x, y in zip(a, b))


database = sqlite3.connect(":memory:")
database.execute("PRAGMA case_sensitive_like = ON")
database.execute("CREATE TABLE T (OBJECTID INTEGER PRIMARY KEY, i INTEGER, r REAL, s TEXT, d REAL, x REAL, y REAL)")
database.executemany("INSERT INTO T VALUES (?, ?, ?, ?, ?, ?, ?)", rows)

with open(os.path.join(os.path.dirname(__file__), "queries.tsv"), "w", encoding="utf-8") as out:
    for row in rows:
        print("row", *("" if value is None else value if value != "" else "''" for value in row), sep="\t", file=out)
    for _ in range(300):
        ours, theirs = clause() if random.random() < 0.95 else ("", "1 = 1")
        identifiers = envelope = "-"
        sql = f"SELECT OBJECTID FROM T WHERE ({theirs})"
        if random.random() < 0.2:
            chosen = sorted(random.sample(range(ROWS + 9), random.randint(0, 30)))
            identifiers = " ".join(map(str, chosen))
            sql += f" AND OBJECTID IN ({', '.join(map(str, chosen))})"
        if random.random() < 0.2:
            x, y = sorted(random.choices(range(11), k=2)), sorted(random.choices(range(11), k=2))
            envelope = f"{x[0]} {y[0]} {x[1]} {y[1]}"
            sql += f" AND x BETWEEN {x[0]} AND {x[1]} AND y BETWEEN {y[0]} AND {y[1]}"
        found = " ".join(str(k) for k, in database.execute(sql + " ORDER BY OBJECTID"))
        print("query", ours, identifiers, envelope, found, sep="\t", file=out)
