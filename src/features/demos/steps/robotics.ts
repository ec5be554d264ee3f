/*
 * Tells the packing-line demo as four steps: stations and seed, telemetry server, factory floor
 * and the start. It holds data only; what a step does follows from which optional fields it has.
 * Paths mean something to show, and `runs` means work to do, which here stands in the last step
 * alone.
 */
import type { DemoStep } from './step.ts';

/**
 * `database/` and `data/` end in a slash, so each takes in its folder and not a file whose name
 * merely starts alike. `public/` covers the whole interface in one step, and
 * `public/dashboard.html`, listed last, is the file left in front.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Initialize a Robotics Automation project with a packing-line station schema and seed data for pick, inspect, pack and the safety gate.',
    reply:
      'Created `package.json`, the line store in JSON, a schema for reference and a seed script with **four robot stations** that anyone can recognise.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json', 'database/seed.js'],
  },
  {
    prompt:
      'Build an Express robotics telemetry API with live cycle times, queues, pass rates, alerts and Server-Sent Events.',
    reply:
      'Added `server.js` with `/api/stations`, `/api/telemetry`, `/api/alerts` and `/api/stream`, the jam and e-stop events, and the **Resume / clear fault** endpoint.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt:
      'Create a packing-line dashboard with a factory floor of large orange industrial arms, a holographic ops HUD and station cards in plain language.',
    reply:
      'Built the LineBot factory floor with tall orange industrial arms, a conveyor, a light curtain, a LIVE ops HUD and motion that follows the status: run, slow, freeze. No robot hardware is needed.',
    files: ['public/'],
    opens: ['public/css/dashboard.css', 'public/js/dashboard.js', 'public/dashboard.html'],
  },
  {
    prompt: 'Install the dependencies, seed the line data and start the LineBot server for Live Preview.',
    reply:
      'Ran `npm install`, seeded `data/line.json` and started the server on port 3851. Click **Open Live Preview** and walk the room through Running / Waiting / Needs help.',
    runs: ['setup'],
  },
];
