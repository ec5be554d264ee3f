-- For reference only: at run time the data is in data/library.json.
CREATE TABLE zones (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  floor TEXT NOT NULL,
  type TEXT NOT NULL
);

CREATE TABLE telemetry (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  zone_id TEXT NOT NULL,
  temp_c REAL,
  humidity REAL,
  noise_db REAL,
  seats_used INTEGER,
  seats_total INTEGER,
  lights_pct REAL,
  recorded_at TEXT
);

CREATE TABLE alerts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  zone_id TEXT NOT NULL,
  severity TEXT NOT NULL,
  message TEXT NOT NULL,
  created_at TEXT
);
