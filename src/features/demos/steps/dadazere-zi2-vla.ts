/*
 * Tells the robot handoff demo as four steps: the project and its store, the API, the dashboard,
 * then the start. The steps are plain data without logic; `files` and `opens` belong to the first
 * three and `runs` to the last. Their order is the order of the story, so `setup` stays behind the
 * step that presents `server.js`.
 */
import type { DemoStep } from './step.ts';

/**
 * Replies are Markdown, with bold and code marks, while the prompts are plain sentences. The
 * apostrophes inside the texts are curly because a straight one would end the string. Port 3855
 * stands in two replies, the second and the last, and both have to change together.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Initialize a Robotics ER 2 + VLA handoff demo for the Bay A tote cell: QAV is the vision brain, and the partner robot maker’s equipment runs the motors.',
    reply:
      'Created the CellMind project: `package.json`, the cell’s JSON store, its seed and a README. The story is **ER 2 sees → VLA JSON → partner adapter**.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json', 'database/seed.js'],
  },
  {
    prompt:
      'Build a local edge-style API: ER 2 analyze, a task plan, GET /api/vla-handoff and POST /api/vla-handoff/forward to a simulated partner robot adapter.',
    reply:
      'Added `server.js` on port 3855: analyze, plan, the VLA JSON, and forward with its acknowledgement. The handoff goes over HTTP, not over an IoT serial line.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt:
      'Create a three-column CellMind dashboard: ER 2 camera, live VLA JSON and partner robot execution, with a KPI strip, a fleet rollup and the motion-trigger automatic pipeline.',
    reply:
      'Built the CellMind board: ER 2 vision, VLA JSON and the partner arm, a KPI strip with export, the fleet rollup, and a motion trigger that runs analyze → plan → forward by itself.',
    files: ['public/'],
    opens: ['public/css/dashboard.css', 'public/js/dashboard.js', 'public/dashboard.html'],
  },
  {
    prompt: 'Install the dependencies, seed the cell and start CellMind for Live Preview.',
    reply:
      'Ran `npm install`, seeded `data/cell.json` and started the board at http://127.0.0.1:3855/dashboard.html. Click **Open Live Preview** and walk **Analyze → Plan + VLA → Forward to partner**, or switch the **Motion trigger** on for autonomous runs.',
    runs: ['setup'],
  },
];
