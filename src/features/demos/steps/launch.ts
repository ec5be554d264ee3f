/*
 * Tells the launch pad demo as four steps: the store with its systems, the control API, the
 * mission board and the start. Each of the first three pairs a group of paths with the files to
 * open from it. The last has only `runs`, since it adds no files to the story and starts what the
 * others have presented.
 */
import type { DemoStep } from './step.ts';

/**
 * The first step opens a single file, so `package.json` is in front until the next step opens
 * `server.js`. The routes in the second reply and port 3854 in the last are written out by hand
 * and have to follow the project when it changes.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Build an Orbital Launch Pad project with a mission schema, the T-minus state and seed data for eight launch systems: Propulsion, Avionics, Range, Weather, Ground, Payload, FD and Tracking.',
    reply:
      'Created `package.json`, the launch store in JSON, a schema for reference and a seed script with eight GO/NO-GO systems for **Pad Alpha**.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json'],
  },
  {
    prompt:
      'Add an Express launch-control API: T-minus countdown, hold, resume and abort, the systems poll, an events log and Server-Sent Events.',
    reply:
      'Added `server.js` with `/api/launch`, `/api/resume`, `/api/hold`, `/api/abort`, `/api/reset`, `/api/systems/:id/ack` and the live `/api/stream`.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt:
      'Design a professional LaunchPad Mission Control dashboard: a liftoff animation scene, rocket visuals, a terminal countdown ring, GO/NO-GO checklist cards and Flight Director controls.',
    reply:
      'Built the mission control board: a liftoff scene with the rocket on its pad, the T-minus clock in its progress ring, the systems grid, the poll summary and the Resume, Hold, Abort and Reset controls.',
    files: ['public/'],
    opens: ['public/css/dashboard.css', 'public/js/dashboard.js', 'public/dashboard.html'],
  },
  {
    prompt: 'Install the dependencies, seed the launch data and start the LaunchPad server for Live Preview.',
    reply:
      'Ran `npm install`, seeded `data/launch.json`, put the LaunchPad pictures in place and started the server on port 3854. Click **Open Live Preview**: Resume count, handle WATCH holds, reach LIFTOFF.',
    runs: ['setup'],
  },
];
