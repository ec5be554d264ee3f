-- VevozuDarurar schema (reference — runtime: data/campus.json)

CREATE TABLE users (
  id INTEGER PRIMARY KEY,
  email TEXT,
  password TEXT,
  role TEXT,
  name TEXT,
  department TEXT,
  year TEXT
);

CREATE TABLE courses (
  id INTEGER PRIMARY KEY,
  code TEXT,
  title TEXT,
  faculty TEXT,
  credits INTEGER,
  schedule TEXT
);

CREATE TABLE enrollments (
  id INTEGER PRIMARY KEY,
  user_id INTEGER,
  course_id INTEGER,
  attendance_pct REAL,
  grade TEXT
);

CREATE TABLE notices (
  id INTEGER PRIMARY KEY,
  title TEXT,
  body TEXT,
  audience TEXT,
  created_at TEXT,
  author TEXT
);

CREATE TABLE assignments (
  id INTEGER PRIMARY KEY,
  course_id INTEGER,
  title TEXT,
  due_at TEXT,
  status TEXT
);
