/** What the log of the virtual device means, said without the agent: its one fault is known. */
import { VIRTUAL_DEVICE } from './channels.ts';

/**
 * The order of the rows is the order of the points in the answer. `true` in the third place makes
 * a match count as a fault and so decides the root cause. The patterns have no `g` flag, so `test`
 * keeps no position between calls.
 */
const SIGNS: readonly (readonly [fits: RegExp, said: string, isFault?: true])[] = [
  [/poweron_reset|rst:0x/i, 'Boot completed (`POWERON_RESET` / SPI flash boot).'],
  [/bme280 init/i, 'BME280 init reported OK.'],
  [/mqtt/i, 'MQTT broker connected.'],
  [/\[d\]\[telemetry\]|temp=/i, 'Telemetry ticks were streaming (temp / humidity / rssi).'],
  [
    /\[w\]\[noise\]/i,
    '**Noise alert**: a study zone is too loud for its quiet hours. That is for staff, no fault.',
  ],
  [/guru meditation|loadprohibited/i, 'Core 1 hit a **Guru Meditation Error (LoadProhibited)**.', true],
  [/i2c|nack/i, 'Follow-up: **I2C NACK on BME280 @ 0x76** — sensor did not ACK.', true],
];

const FAULT = `An **ESP32 I2C bus fault** on the BME280 path at address \`0x76\`. Likely causes:

- loose or missing SDA/SCL wiring, wrong pull-ups, or a sensor power drop
- a wrong I2C address: some modules use \`0x77\`
- firmware that uses I2C after a partial initialisation, or without bus locks

On **${VIRTUAL_DEVICE}** this fault is simulated for demos. It is not a crash of the application.`;

/**
 * Also used when no sign is found at all, as nothing found includes no fault.
 */
const NO_FAULT = `The captured window holds no hard fault yet. The virtual device periodically injects an I2C / Guru Meditation line for demos: keep it connected for about 30–60 s and click **Analyze with QAV** again once an \`[E][i2c]\` line shows.`;

/**
 * Tests each sign against the whole log, so a sign is told once however often it occurs, and one
 * fault anywhere is enough. `E i2c: NACK` matches the last row alone: one point, and `FAULT` as
 * the cause.
 */
export function buildVirtualIotDeviceLocalAnalysis(log: string): string {
  const found = SIGNS.filter(([fits]) => fits.test(log));
  const said = found.map(([, text]) => text);
  // Keeps the first section from being empty. `said` is a new array, so adding to it leaves
  // `SIGNS` as it is.
  if (!said.length) said.push('Virtual ESP32 simulator is connected and streaming serial lines.');
  return `**QAV Virtual Device analysis**

**1) What the device is reporting**

${said.map((text) => `- ${text}`).join('\n')}

**2) Root cause**

${found.some(([, , isFault]) => isFault) ? FAULT : NO_FAULT}

**3) Suggested firmware / config checks**

\`\`\`cpp
Wire.begin(SDA, SCL);
Wire.beginTransmission(0x76);
if (Wire.endTransmission() != 0) {
  Serial.println("[E][sensor] BME280 missing — try 0x77 / check wiring");
  return;
}
\`\`\`

- Confirm 3.3V power and 4.7kΩ pull-ups on SDA/SCL.
- Add retries so a NACK cannot panic the core.

**4) How to verify**

1. Watch the IoT Monitor for \`[W][sensor] BME280 re-init after I2C fault — OK\`.
2. On real hardware, an I2C scanner should show \`0x76\` or \`0x77\`.
3. After the fix, telemetry should continue without Guru Meditation lines.

The analysis of the virtual device runs locally, so that guided demos never depend on the cloud AI.`;
}
