/**
 * A board with a sensor that exists only here: it boots, sends telemetry, fails once on its sensor's bus and recovers,
 * and answers a few commands. What it says is recognised elsewhere, so the words stay as they are. While the project of
 * the smart library is open, it stands there, and tells of noise, too.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseJson, recordOf } from '../../../json.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import type { Line } from './line.ts';

/**
 * Times count from the start of the connection, not from the line before. The last two share one
 * and keep their order, as timers of equal length fire in the order they were set.
 */
const BOOT: readonly (readonly [ms: number, line: string])[] = [
  [100, '\r\n--- QAV Virtual ESP32 (simulator) ---'],
  [220, 'ets Jun  8 2016 00:22:57'],
  [380, 'rst:0x1 (POWERON_RESET),boot:0x13 (SPI_FAST_FLASH_BOOT)'],
  [580, 'mode:DIO, clock div:2'],
  [820, 'entry 0x400805f0'],
  [1_100, '[I][wifi] Connecting to QAV_LAB...'],
  [1_620, '[I][sensor] BME280 init OK'],
  [1_620, '[I][mqtt] broker connected topic=qav/lab/device1'],
];

const TELEMETRY_MS = 2_500;
const FAULT_TICK = 8;
/**
 * Counted from tick 8, at 20 s, so the fault comes at 20.4 s and before tick 9 at 22.5 s.
 */
const FAULT_DELAY_MS = 400;
const RECOVERY_TICK = 12;

const FAULT = [
  "[E][i2c] Guru Meditation Error: Core 1 panic'ed (LoadProhibited). Exception was unhandled.",
  'E (4521) i2c: I2C hardware NACK detected on BME280 @ 0x76 — timeout waiting for ACK',
  'Backtrace: 0x400d2a1c:0x3ffb1f20 0x400d2b88:0x3ffb1f40 0x40081d09:0x3ffb1f60',
];

/**
 * Asked anew at each report, so opening or leaving the project changes the device while it runs. A
 * missing or unreadable manifest counts as another project.
 */
function isInLibrary(): boolean {
  if (!activeWorkspace()) return false;
  try {
    const manifest = readFileSync(join(activeWorkspace(), 'package.json'), 'utf8');
    return recordOf(parseJson(manifest)).name === 'smart-library-demo';
  } catch {
    return false;
  }
}

/** Two of its zones report in turn. Now and then the second is too loud, first after ten seconds. */
function libraryReport(tick: number, climate: string): readonly string[] {
  const report = (zone: string, noise: number, seats: string) =>
    `[D][telemetry] zone=${zone} ${climate} noise=${noise}dB seats=${seats}`;
  // Odd ticks are the reading hall's, at 36 to 40 dB: tick 3 gives 39.
  if (tick % 2 === 1) return [report('READING-HALL', 36 + (tick % 5), '62/80')];
  // Even ticks stay at 52 dB or less, under the 58 of the warning, except 4, 12, 20 and so on,
  // which fall through to the loud report.
  if (tick % 8 !== 4) return [report('STUDY-ZONE-B', 48 + (tick % 5), '18/24')];
  return [report('STUDY-ZONE-B', 61, '22/24'), '[W][noise] Study Zone B exceeded 58 dB — quiet-hours policy'];
}

export function startVirtualDevice(onData: (bytes: Buffer) => void): Line {
  // Kept so that `close` can cancel what is still due. Those that have fired stay in the set,
  // where clearing them does nothing.
  const timers = new Set<NodeJS.Timeout>();
  const later = (ms: number, run: () => void) => timers.add(setTimeout(run, ms));
  const say = (...lines: readonly string[]) =>
    onData(Buffer.from(lines.map((line) => `${line}\r\n`).join('')));
  let tick = 0;
  let temp = 24.2;
  let hum = 52;
  const drift = (most: number) => (Math.random() * 2 - 1) * most;
  const climate = () => ({ t: temp.toFixed(1), h: Math.round(hum) });

  for (const [ms, line] of BOOT) later(ms, () => say(line));
  const telemetry = setInterval(() => {
    tick++;
    temp += drift(0.2);
    hum += drift(1);
    const { t, h } = climate();
    const reading = `temp=${t}C hum=${h}%`;
    if (isInLibrary()) say(...libraryReport(tick, reading));
    else say(`[D][telemetry] tick=${tick} ${reading} rssi=-67`);
    // Fault and recovery go by the tick alone, so they come in the library, too.
    if (tick === FAULT_TICK) later(FAULT_DELAY_MS, () => say(...FAULT));
    if (tick === RECOVERY_TICK) say('[W][sensor] BME280 re-init after I2C fault — OK');
  }, TELEMETRY_MS);

  // The order of the checks matters: a command that begins with AT+CSQ is answered before the
  // search for FLASH anywhere in it.
  function answerTo(written: string): readonly string[] {
    const command = written.toUpperCase();
    const { t, h } = climate();
    if (!command) return [];
    if (command === 'AT') return ['OK'];
    if (command.startsWith('AT+CSQ')) return ['+CSQ: 24,0', 'OK'];
    if (command === 'STATUS?' || command === 'GET STATUS') return [`temp=${t}C hum=${h}% wifi=connected`];
    if (command === 'SENSORS?') return [`BME280: T=${t} RH=${h} P=1013.2`];
    if (command.startsWith('AT+RST') || command.includes('FLASH')) return ['ERR: blocked in simulator'];
    if (command === 'HELP') return ['Commands: AT, AT+CSQ?, STATUS?, SENSORS?, HELP'];
    return [`ECHO: ${written}`];
  }

  return {
    async write(bytes) {
      const written = bytes.toString().replaceAll('\r', '').trim();
      // Resolves without waiting for the answer. Each delay is drawn anew, from 80 to 199 ms, so
      // answers to quick commands may change places.
      later(80 + Math.floor(Math.random() * 120), () => {
        const answer = answerTo(written);
        // An empty command has no answer; `say` without lines would still hand on an empty buffer.
        if (answer.length) say(...answer);
      });
    },
    async close() {
      clearInterval(telemetry);
      for (const timer of timers) clearTimeout(timer);
    },
  };
}
