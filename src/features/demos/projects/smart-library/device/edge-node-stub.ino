/*
 * CampusSense library sensor stub (ESP32).
 * It documents the serial contract for the QAV IoT Monitor.
 */

void setup() {
  Serial.begin(115200);
  // Sensors: BME280 (climate), sound-level meter, PIR (occupancy)
}

void loop() {
  // Serial.printf("[D][telemetry] zone=READING-HALL temp=%.1fC hum=%d%% noise=%ddB\n", temp, hum, noise);
  delay(2000);
}
