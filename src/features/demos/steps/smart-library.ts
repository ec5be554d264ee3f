/*
 * Tells the library demo as five steps: zones and seed, telemetry server, dashboard, sensor notes
 * and the start. The first four present files, and the last only runs things: `setup` for the
 * server and `device` for the virtual serial device. The notes have their own step before it, so
 * that the serial contract is known when the device connects.
 */
import type { DemoStep } from './step.ts';

/**
 * The status words in the third reply, and the acknowledging and the events in the second,
 * describe how the project behaves, so a change to its rules can make them untrue. `device/` is
 * apart from `public/`, and so the fourth step names the sketch and its notes without the pages
 * being named again.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Initialize a Smart Library IoT project with a zone schema and seed data for reading halls, study zones and labs.',
    reply:
      'Created `package.json`, the campus store in JSON, a schema for reference and a seed script with **four library zones**.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json', 'database/seed.js'],
  },
  {
    prompt:
      'Build an Express telemetry API with live zone metrics, campus alerts and Server-Sent Events for the library dashboard.',
    reply:
      'Added `server.js` with `/api/zones`, `/api/telemetry`, `/api/alerts` and the live `/api/stream`. Noise and occupancy events come up by themselves, and **Staff acknowledge** has its own endpoint.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt:
      'Create a professional Smart Library dashboard with summary figures, zone comfort cards and a campus alert feed.',
    reply:
      'Built the CampusSense Library interface: a warm education theme, a status in plain English (Comfortable / Warning / Needs attention), and temperature, humidity, noise, seats and lighting for each zone.',
    files: ['public/'],
    opens: ['public/css/dashboard.css', 'public/js/dashboard.js', 'public/dashboard.html'],
  },
  {
    prompt:
      'Add sensor-node protocol notes, so that I can show the QAV IoT Monitor with the virtual serial device in a lecture.',
    reply:
      'Added the `device/` notes and an ESP32 stub that documents the library sensor’s serial contract for the QAV Virtual Device.',
    files: ['device/'],
    opens: ['device/edge-node-stub.ino', 'device/README.md'],
  },
  {
    prompt:
      'Install the dependencies, seed the library data, start the CampusSense server and connect the QAV virtual IoT device.',
    reply:
      'Ran `npm install`, seeded `data/library.json`, started the server on port 3849 and connected the QAV Virtual Device. Click **Open Live Preview** for the campus dashboard, then show the noise alerts in the IoT Monitor.',
    runs: ['setup', 'device'],
  },
];
