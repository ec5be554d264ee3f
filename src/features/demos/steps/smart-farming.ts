/*
 * Tells the farm demo as four steps: areas and seed, telemetry server, dashboard and the start.
 * Each prompt asks for one layer and its reply reports that same layer, so the two have to be
 * changed as a pair. The last step alone has `runs`, and no paths.
 */
import type { DemoStep } from './step.ts';

/**
 * The store appears twice: the first step presents it through `data/`, and the last reply says
 * that `data/farm.json` has been seeded. Its name and port 3850 are fixed text here and have to
 * agree with what `setup` really does.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Initialize a Smart Farming IoT project with a field schema and seed data for crops, a greenhouse, an orchard and a water tank.',
    reply:
      'Created `package.json`, the farm store in JSON, a schema for reference and a seed script with **four farm areas** that anyone can recognise.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json', 'database/seed.js'],
  },
  {
    prompt:
      'Build an Express farm telemetry API with live soil moisture, tank level, alerts and Server-Sent Events for the dashboard.',
    reply:
      'Added `server.js` with `/api/fields`, `/api/telemetry`, `/api/alerts` and the live `/api/stream`. Droughts and a low tank come up by themselves, and **Mark as handled** has its own endpoint.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt:
      'Create a smart farming dashboard that anyone can understand: Healthy, Watch closely and Act now, with tips in plain language.',
    reply:
      'Built the AgriSense Farm interface: a green farmland theme, field cards with tips, summary figures and an alert feed in everyday language. No hardware required.',
    files: ['public/'],
    opens: ['public/css/dashboard.css', 'public/js/dashboard.js', 'public/dashboard.html'],
  },
  {
    prompt: 'Install the dependencies, seed the farm data and start the AgriSense server for Live Preview.',
    reply:
      'Ran `npm install`, seeded `data/farm.json` and started the server on port 3850. Click **Open Live Preview** and walk the room through the Healthy / Watch / Act now cards.',
    runs: ['setup'],
  },
];
