/**
 * FactoryPulse edge node stub for an ESP32 board. This demo does not compile it: it documents the serial and MQTT
 * contract for the QAV IoT Monitor.
 */

void setup() {
  Serial.begin(115200);
  // Start Wi-Fi and the sensors here.
}

void loop() {
  // Serial.println("[D][telemetry] tick=N temp=..C vib=.. power=..");
  delay(2000);
}
