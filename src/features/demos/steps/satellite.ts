/*
 * Tells the ground station demo as four steps: mission data, telemetry server, mission board and
 * the start. The reader goes from the store to the server that reports it and on to the page that
 * shows it, and only then does `setup` run. Putting it earlier would start a server that the story
 * has not yet presented.
 */
import type { DemoStep } from './step.ts';

/**
 * The type catches a misspelt entry in `runs`, but paths are plain strings: when a file such as
 * `public/js/dashboard.js` is renamed in the project, nothing here fails to compile, and `files`
 * and `opens` have to be changed by hand.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Initialize a Satellite Ground Station project with a mission schema, seed data for OrbitLink-7 and the health of its subsystems: EPS, Comms, ADCS, Payload, Ground and Thermal.',
    reply:
      'Created `package.json`, the mission store in JSON, a schema for reference and a seed script for **OrbitLink-7** with six recognizable subsystems.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json', 'database/seed.js'],
  },
  {
    prompt:
      'Build an Express ground-station telemetry API with live battery, RSSI, downlink, attitude, AOS/LOS pass states, alerts and Server-Sent Events.',
    reply:
      'Added `server.js` with `/api/telemetry`, `/api/subsystems`, `/api/alerts` and `/api/stream`, and the endpoints of **Reacquire link** and **Acknowledge**.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt:
      'Create a professional OrbitLink Ground Station dashboard with Earth and radar animations, orbiting satellite art, mission KPIs and subsystem health cards.',
    reply:
      'Built the OrbitLink mission board: Earth and radar animations, silver and blue satellites on the orbit path, live KPIs, AOS/TRACKING/LOS chips and subsystem cards.',
    files: ['public/'],
    opens: ['public/css/dashboard.css', 'public/js/dashboard.js', 'public/dashboard.html'],
  },
  {
    prompt:
      'Install dependencies, seed the mission data and start the OrbitLink ground-station server for Live Preview.',
    reply:
      'Ran `npm install`, seeded `data/mission.json`, put the OrbitLink media in place and started the server on port 3853. Click **Open Live Preview** and walk through TRACKING / LOS / Reacquire with the room.',
    runs: ['setup'],
  },
];
