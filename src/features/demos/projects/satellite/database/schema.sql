-- OrbitLink ground-station demo schema (reference — runtime store is data/mission.json)

CREATE TABLE mission (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  norad_id TEXT,
  pass_state TEXT NOT NULL
);

CREATE TABLE telemetry (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  battery_pct REAL,
  bus_temp_c REAL,
  solar_w REAL,
  downlink_kbps REAL,
  rssi_dbm REAL,
  recorded_at TEXT
);

CREATE TABLE alerts (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  source TEXT NOT NULL,
  severity TEXT NOT NULL,
  message TEXT NOT NULL,
  created_at TEXT
);
