/** The start of the business pages: one solution is there, three are to come. */
import './hub.css';
import {
  ChartColumn,
  HeartPulse,
  Landmark,
  type LucideIcon,
  ShieldCheck,
  Truck,
  Users,
  Workflow,
} from 'lucide-preact';
import { buildPlantView } from '../company.ts';
import { openBusinessPage } from './pages.ts';
import { PlannedBar } from './planned-bar.tsx';

/**
 * The text is also the key of its list item, so no two may be alike.
 */
const FEATURES: readonly (readonly [LucideIcon, string])[] = [
  [ShieldCheck, 'Private deployment ready'],
  [Users, 'Role-based access'],
  [Workflow, 'ERP / SQL / Excel / API connectors'],
];

/**
 * These are drawn as plain articles without a click handler, unlike the reports card, which is a
 * button. The name serves as the key and must be unique.
 */
const TO_COME: readonly (readonly [LucideIcon, name: string, description: string])[] = [
  [
    Truck,
    'Logistics & Supply Chain',
    'AI workflows for route performance, vendor OTIF, shipment SLA, and demand-supply intelligence.',
  ],
  [
    HeartPulse,
    'Healthcare',
    'AI-ready hospital operations, appointment flow, inventory, billing, and compliance dashboards.',
  ],
  [
    Landmark,
    'Finance',
    'AI-assisted revenue, cost, margin, AR/AP ageing, budget variance, and board-ready finance MIS.',
  ],
];

/**
 * Shared by the reports card and the button in the footer. The id must match the one under which
 * installSolutions adds the page.
 */
const openReports = () => openBusinessPage('mis-reports');

/**
 * The whole reports card is one button, which is why its contents, the sample included, are built
 * from spans and other inline elements rather than paragraphs or blocks.
 */
export function Hub() {
  return (
    <div id="businessSolutionsPage" class="hub">
      <header>
        <p class="business-eyebrow">Enterprise Edition</p>
        <h1>QAV Business Solutions</h1>
        <p class="hub-lead">
          AI-powered enterprise solution packs for MIS, operations, finance, and industry workflows — deployed
          securely on your desktop.
        </p>
        <ul class="hub-features">
          {FEATURES.map(([Icon, text]) => (
            <li key={text} class="row">
              <Icon size={16} />
              {text}
            </li>
          ))}
        </ul>
      </header>
      <div class="hub-cards">
        <button id="businessSolutionsMisBtn" type="button" class="hub-card hub-open" onClick={openReports}>
          <CardHead icon={ChartColumn} name="MIS Reports" chip="First AI pack" />
          <span class="hub-text">
            AI-assisted industry-standard MIS architectures for executive, manufacturing, inventory,
            logistics, supply chain, and finance reporting.
          </span>
          <strong class="hub-way">Start with EV / manufacturing sample templates →</strong>
          <Sample />
        </button>
        {TO_COME.map(([icon, name, description]) => (
          <article key={name} class="hub-card">
            <CardHead icon={icon} name={name} chip="Coming soon" />
            <p class="hub-text">{description}</p>
          </article>
        ))}
      </div>
      <footer class="row">
        <p>QAV Enterprise can ship company-specific AI categories per customer.</p>
        <button
          id="businessSolutionsMisLaunchBtn"
          type="button"
          class="primary business-main"
          onClick={openReports}
        >
          Open MIS Reports
        </button>
      </footer>
    </div>
  );
}

/**
 * Used both inside a button and inside an article, so it keeps to elements that are valid in a
 * button. The icon is renamed to a capitalised Icon because JSX takes a lower-case tag for an HTML
 * element.
 */
const CardHead = ({ icon: Icon, name, chip }: { icon: LucideIcon; name: string; chip: string }) => (
  <span class="hub-card-head row">
    <span class="hub-icon">
      <Icon size={18} />
    </span>
    <strong>{name}</strong>
    <span class="business-chip aside">{chip}</span>
  </span>
);

/** What the reports look like, drawn from their sample figures. */
function Sample() {
  // Called without an id, so these are the figures of the whole company, with the lines of all
  // three plants. The sample is hidden from screen readers, since it only illustrates the card
  // around it.
  const { EXECUTIVE, MANUFACTURING } = buildPlantView();
  // Figures go into the text as they stand, without rounding: 42.8 becomes '₹42.8 Cr'. A value
  // with more decimals would show them all.
  const figures = [
    ['Revenue MTD', `₹${EXECUTIVE.revenueMtdCr} Cr`],
    ['Production OEE', `${EXECUTIVE.productionOee}%`],
    ['On-time dispatch', `${EXECUTIVE.onTimeDispatchPct}%`],
  ] as const;
  const most = Math.max(...MANUFACTURING.dailyOutput.flatMap(({ units, target }) => [units, target]));
  return (
    <span class="hub-sample" aria-hidden="true">
      <span class="hub-figures">
        {figures.map(([label, value]) => (
          <span key={label}>
            <small>{label}</small>
            <b>{value}</b>
          </span>
        ))}
      </span>
      <span class="hub-bars">
        <b>Daily output by line</b>
        {MANUFACTURING.dailyOutput.map(({ line, units, target }) => (
          <span key={line}>
            <small>{line}</small>
            <PlannedBar value={units} plan={target} most={most} />
            <small>
              {units} / {target}
            </small>
          </span>
        ))}
      </span>
    </span>
  );
}
