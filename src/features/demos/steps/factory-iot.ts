/*
 * Tells the factory demo as five steps: data, telemetry server, dashboard, device notes and the
 * start. The last step differs from a demo without hardware notes in that it runs `device` as well
 * as `setup`. The notes in `device/` come before it, so the serial contract has been presented
 * when the virtual device connects.
 */
import type { DemoStep } from './step.ts';

/**
 * Beginnings are matched from the start of a path: `README.md` in the first step does not take in
 * `device/README.md`, which belongs to the fourth through `device/`. That step opens the sketch
 * and then the notes, so the notes are in front.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Initialize a Smart Factory IoT project with machine catalog schema and seed data for production lines.',
    reply:
      'Created `package.json`, the plant store in JSON, a schema for reference and a seed script with press, CNC, pack and conveyor machines.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json', 'database/seed.js'],
  },
  {
    prompt:
      'Build an Express telemetry API with live machine metrics, alerts, and Server-Sent Events for the plant dashboard.',
    reply:
      'Added `server.js` with `/api/machines`, `/api/telemetry`, `/api/alerts` and `/api/stream`. It injects a fault now and then, and an endpoint acknowledges it.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt: 'Create a live Smart Factory dashboard with KPIs, machine health cards, and alert feed.',
    reply:
      'Built the FactoryPulse dashboard with status in plain English (Healthy / Standby / Needs attention), progress bars for temperature, vibration and power, and a Virtual Device guide for the QAV IoT Monitor.',
    files: ['public/'],
    opens: ['public/css/dashboard.css', 'public/js/dashboard.js', 'public/dashboard.html'],
  },
  {
    prompt: 'Add edge-device protocol notes so we can demo QAV IoT Monitor with the virtual serial device.',
    reply:
      'Added the device notes and a stub sketch for an ESP32 board, which document the serial telemetry contract for the QAV Virtual Device.',
    files: ['device/'],
    opens: ['device/edge-node-stub.ino', 'device/README.md'],
  },
  {
    prompt:
      'Install dependencies, seed the plant data, start the FactoryPulse server, and connect the QAV virtual IoT device.',
    reply:
      'Ran `npm install`, seeded `data/factory.json`, started the server on port 3848 and connected the QAV Virtual Device. Click **Open Live Preview** for the plant dashboard, then show the fault lines in the IoT Monitor.',
    runs: ['setup', 'device'],
  },
];
