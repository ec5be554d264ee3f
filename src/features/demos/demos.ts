/** The guided demos: one record for each. Menus, host and Live Preview read what they need here. */
import type { DemoStep } from './steps/step.ts';

export interface Demo {
  /** Names its folder in `projects/`. */
  readonly slug: string;
  /** Other names under which it may be asked for. */
  readonly aliases: readonly string[];
  /** By this name in its package.json a folder is known as this demo. */
  readonly packageName: string;
  readonly port: number;
  /** Where its product begins: a page below `public/`. */
  readonly page: string;
  /** The command that plays it; its place in the menus is in `workbench/menus.ts`. */
  readonly command: string;
  /** Its row in the menus is greyed. */
  readonly isOnHold?: true;
  /** What it builds, as the person reads it while it plays. */
  readonly title: string;
  /** What it starts, as in "Starting … server…". */
  readonly server: string;
  /** Shown while Live Preview brings its server up, once that shows, and when the demo has ended. */
  readonly starting: string;
  readonly ready: string;
  readonly complete: string;
  /** Its pictures and animations lie in `public/assets/` below this name. */
  readonly pack?: string;
  /** What is typed and answered while it plays. Without steps it does not show in the menus. */
  readonly steps?: () => Promise<{ readonly steps: readonly DemoStep[] }>;
}

const PASSWORD = 'trial58';

export const demos: readonly Demo[] = [
  {
    slug: 'ecommerce',
    aliases: [],
    packageName: 'shoplite-pro-demo',
    port: 3847,
    page: 'login.html',
    command: 'demo-ecommerce',
    title: 'ShopLite Pro demo',
    server: 'ShopLite server',
    starting: 'Starting ShopLite demo server…',
    ready: `Live Preview — sign in with buyer@shoplite.example or seller@shoplite.example (${PASSWORD})`,
    complete: `Demo complete — click Open Live Preview to try the app (buyer@shoplite.example / seller@shoplite.example, ${PASSWORD})`,
    steps: () => import('./steps/ecommerce.ts'),
  },
  {
    slug: 'factory-iot',
    aliases: ['iot'],
    packageName: 'factorypulse-iot-demo',
    port: 3848,
    page: 'dashboard.html',
    command: 'demo-iot',
    isOnHold: true,
    title: 'FactoryPulse IoT demo',
    server: 'FactoryPulse IoT server',
    starting: 'Starting FactoryPulse IoT demo server…',
    ready: 'Live Preview — FactoryPulse Smart Factory dashboard (live telemetry + alerts)',
    complete:
      'Demo complete — Open Live Preview for the plant dashboard. IoT Monitor should show QAV Virtual Device telemetry.',
    steps: () => import('./steps/factory-iot.ts'),
  },
  {
    slug: 'smart-library',
    aliases: ['library'],
    packageName: 'smart-library-demo',
    port: 3849,
    page: 'dashboard.html',
    command: 'demo-smart-library',
    title: 'CampusSense Library demo',
    server: 'CampusSense Library server',
    starting: 'Starting CampusSense Library demo server…',
    ready: 'Live Preview — Smart Library campus dashboard (comfort, noise & occupancy)',
    complete:
      'Demo complete — Open Live Preview for the campus library dashboard. IoT Monitor should show QAV Virtual Device telemetry.',
    steps: () => import('./steps/smart-library.ts'),
  },
  {
    slug: 'smart-farming',
    aliases: ['farming', 'smart-farm'],
    packageName: 'smart-farming-demo',
    port: 3850,
    page: 'dashboard.html',
    command: 'demo-smart-farming',
    title: 'AgriSense Farm demo',
    server: 'AgriSense Farm server',
    starting: 'Starting AgriSense Farm demo server…',
    ready: 'Live Preview — Smart Farming dashboard (Healthy / Watch / Act now)',
    complete:
      'Demo complete — Open Live Preview for the farm dashboard. Walk through Healthy / Watch closely / Act now — no hardware needed.',
    steps: () => import('./steps/smart-farming.ts'),
  },
  {
    slug: 'robotics',
    aliases: ['robotics-automation'],
    packageName: 'robotics-automation-demo',
    port: 3851,
    page: 'dashboard.html',
    command: 'demo-robotics',
    title: 'LineBot Robotics demo',
    server: 'LineBot Robotics server',
    starting: 'Starting LineBot Robotics demo server…',
    ready: 'Live Preview — Robotics packing line (Running / Waiting / Needs help)',
    complete:
      'Demo complete — Open Live Preview for the packing-line board. Walk through Running / Waiting / Needs help — no robot hardware needed.',
    steps: () => import('./steps/robotics.ts'),
  },
  {
    slug: 'campus-connect',
    aliases: ['fullstack', 'campus'],
    packageName: 'campus-connect-demo',
    port: 3852,
    page: 'login.html',
    command: 'demo-fullstack',
    title: 'VevozuDarurar demo',
    server: 'VevozuDarurar server',
    starting: 'Starting VevozuDarurar portal…',
    ready: `Live Preview — VevozuDarurar (student@vevozudarurar.example / admin@vevozudarurar.example, ${PASSWORD})`,
    complete: `Demo complete — Open Live Preview (student@vevozudarurar.example / admin@vevozudarurar.example, password ${PASSWORD}).`,
    steps: () => import('./steps/campus-connect.ts'),
  },
  {
    slug: 'satellite',
    aliases: ['satellite-ground-station', 'space', 'space-tech'],
    packageName: 'satellite-ground-station-demo',
    port: 3853,
    page: 'dashboard.html',
    command: 'demo-satellite',
    title: 'OrbitLink Ground Station demo',
    server: 'OrbitLink Ground Station server',
    starting: 'Starting OrbitLink Ground Station demo server…',
    ready: 'Live Preview — OrbitLink mission board (TRACKING / LOS / Reacquire)',
    complete:
      'Demo complete — Open Live Preview for the OrbitLink mission board. Walk through TRACKING / LOS / Reacquire — no RF hardware needed.',
    pack: 'orbitlink',
    steps: () => import('./steps/satellite.ts'),
  },
  {
    slug: 'launch',
    aliases: ['launch-countdown', 'countdown'],
    packageName: 'launch-countdown-demo',
    port: 3854,
    page: 'dashboard.html',
    command: 'demo-launch',
    title: 'Orbital Launch Pad demo',
    server: 'LaunchPad server',
    starting: 'Starting Orbital Launch Pad demo server…',
    ready: 'Live Preview — Orbital Launch Pad (GO/NO-GO checklist · Resume / LIFTOFF)',
    complete:
      'Demo complete — Open Live Preview for Orbital Launch Pad. Resume count, clear WATCH holds, reach LIFTOFF — no range hardware needed.',
    pack: 'launchpad',
    steps: () => import('./steps/launch.ts'),
  },
  {
    slug: 'dadazere-zi2-vla',
    aliases: ['dadazere-zi2', 'vla-handoff'],
    packageName: 'dadazere-zi2-vla-demo',
    port: 3855,
    page: 'dashboard.html',
    command: 'demo-dadazere-zi2-vla',
    title: 'CellMind ER 2 + VLA demo',
    server: 'CellMind ER 2 + VLA server',
    starting: 'Starting CellMind ER 2 + VLA demo server…',
    ready: 'Live Preview — ER 2 sees → VLA JSON → partner robot (Analyze / Plan / Forward)',
    complete:
      'Demo complete — Open Live Preview. Walk Analyze → Plan + VLA JSON → Forward to partner. QAV is the brain; the partner adapter runs motors.',
    pack: 'cellmind',
    steps: () => import('./steps/dadazere-zi2-vla.ts'),
  },
];

/** By its slug or an alias, however it is written. */
export function demoNamed(name: string): Demo | undefined {
  const wanted = name.trim().toLowerCase();
  return demos.find(({ slug, aliases }) => slug === wanted || aliases.includes(wanted));
}

/** Which demo a package.json belongs to; undefined for any other text. */
export function demoOfPackage(text: string): Demo | undefined {
  try {
    const name = String(JSON.parse(text)?.name).trim();
    return demos.find(({ packageName }) => packageName === name);
  } catch {
    return undefined;
  }
}

export const addressOf = ({ port, page }: Demo): string => `http://127.0.0.1:${port}/${page}`;
