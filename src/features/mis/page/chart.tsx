/** Draws every kind of chart: plain markup and one drawing, sharp at any size, with the figures beside the marks. */
import './charts.css';
import type { ChartBlock, ChartSegment, ChartSeries, SegmentChart, SeriesChart } from '../charts.ts';
import { barWidth } from '../figures.ts';

/** Made once: a card holds hundreds of figures. */
const { format: shown } = new Intl.NumberFormat();
const colored = (color: string, more: object = {}) => ({ '--color': color, ...more });

export function Chart({ block }: { block: ChartBlock }) {
  return (
    <figure class="chart" data-kind={block.kind}>
      <figcaption>{block.caption}</figcaption>
      {block.kind === 'grouped' && <GroupedBars chart={block} />}
      {block.kind === 'trend' && <Trend chart={block} />}
      {block.kind === 'stacked' && <Stacked chart={block} />}
      {block.kind === 'donut' && <Donut chart={block} />}
      {block.kind === 'bars' && <Bars chart={block} />}
    </figure>
  );
}

const Legend = ({ series }: { series: readonly ChartSeries[] }) => (
  <ul class="chart-legend">
    {series.map(({ key, label, color }) => (
      <li key={key} style={colored(color)}>
        {label}
      </li>
    ))}
  </ul>
);

const figuresOf = (label: string, series: readonly ChartSeries[], values: readonly number[]) =>
  [label, ...series.map((one, at) => `${one.label}: ${shown(values[at]!)}`)].join('\n');

function GroupedBars({ chart: { series, points } }: { chart: SeriesChart }) {
  const most = Math.max(1, ...points.flatMap(({ values }) => values));
  return (
    <>
      <ul class="chart-rows">
        {points.map(({ label, values }, at) => (
          <li key={at} data-tip={figuresOf(label, series, values)}>
            <span class="chart-label">{label}</span>
            <span class="chart-group">
              {series.map(({ key, color }, place) => (
                <i key={key} style={colored(color, { width: `${barWidth(values[place]!, most)}%` })} />
              ))}
            </span>
            <span class="chart-value">{values.map(shown).join(' / ')}</span>
          </li>
        ))}
      </ul>
      <Legend series={series} />
    </>
  );
}

const PLOT = { left: 10, top: 14, width: 300, height: 108 };
const MOST_LABELS = 6;

function Trend({ chart: { series, points } }: { chart: SeriesChart }) {
  const all = points.flatMap(({ values }) => values);
  const [top, bottom] = [Math.max(1, ...all), Math.min(0, ...all)];
  const span = top - bottom;
  const x = (at: number) => PLOT.left + (at / (points.length - 1)) * PLOT.width;
  const room = Math.min(16, PLOT.width / (points.length - 1));
  // More names than that nobody could read: the rest shows at the pointer.
  const every = Math.ceil((points.length - 1) / MOST_LABELS);
  const y = (value: number) => PLOT.top + PLOT.height - ((value - bottom) / span) * PLOT.height;
  return (
    <>
      <svg class="chart-trend" viewBox="0 0 320 130" role="img" aria-label="Line trend chart">
        {[0, 0.5, 1].map((part) => (
          <g key={part}>
            <line x1="10" x2="310" y1={y(bottom + span * part)} y2={y(bottom + span * part)} />
            <text x="2" y={y(bottom + span * part) - 7}>
              {shown(Math.round(bottom + span * part))}
            </text>
          </g>
        ))}
        {series.map(({ key, color }, place) => (
          <polyline
            key={key}
            style={colored(color)}
            points={points.map(({ values }, at) => `${x(at)},${y(values[place]!)}`).join(' ')}
          />
        ))}
        {points.map(({ label, values }, at) => (
          <g key={at} class="chart-point" data-tip={figuresOf(label, series, values)}>
            <rect x={x(at) - room / 2} y="0" width={room} height="130" />
            {series.map(({ key, color }, place) => (
              <circle key={key} style={colored(color)} cx={x(at)} cy={y(values[place]!)} r="4" />
            ))}
          </g>
        ))}
      </svg>
      <ol class="chart-axis" style={{ '--slot': every / (points.length - 1 + every) }}>
        {points.map(
          ({ label }, at) =>
            at % every === 0 && (
              <li key={at} style={{ '--at': at / (points.length - 1) }}>
                {label}
              </li>
            ),
        )}
      </ol>
      <Legend series={series} />
    </>
  );
}

const SegmentList = ({ segments }: { segments: readonly ChartSegment[] }) => (
  <ul class="chart-segments">
    {segments.map(({ label, value, color }, at) => (
      <li key={at} style={colored(color)}>
        <span class="chart-label">{label}</span>
        <b>{shown(value)}</b>
      </li>
    ))}
  </ul>
);

const sumOf = (segments: readonly ChartSegment[]) => segments.reduce((sum, { value }) => sum + value, 0);

function Stacked({ chart: { segments } }: { chart: SegmentChart }) {
  const total = sumOf(segments);
  return (
    <>
      <div class="chart-stack">
        {segments.map(({ label, value, color }, at) => (
          <i
            key={at}
            style={colored(color, { width: `${barWidth(value, total)}%` })}
            data-tip={`${label}: ${shown(value)}`}
          />
        ))}
      </div>
      <SegmentList segments={segments} />
    </>
  );
}

const RING = { outer: 48, inner: 29 };
/** Between two segments, in the drawing's units. */
const GAP = 2;

/** A piece of the ring, clockwise from the top; its ends in parts of the whole. Dashes on circles cost far more. */
function pieceOf(from: number, to: number): string {
  const end = Math.min(to, from + 0.9999);
  const at = (radius: number, part: number) => {
    const angle = 2 * Math.PI * part;
    return `${48 + radius * Math.sin(angle)} ${48 - radius * Math.cos(angle)}`;
  };
  const isLong = end - from > 0.5 ? 1 : 0;
  const { outer, inner } = RING;
  return `M${at(outer, from)}A${outer} ${outer} 0 ${isLong} 1 ${at(outer, end)}L${at(inner, end)}A${inner} ${inner} 0 ${isLong} 0 ${at(inner, from)}Z`;
}

function Donut({ chart: { segments } }: { chart: SegmentChart }) {
  const sum = sumOf(segments);
  const total = shown(sum);
  const gap = segments.length > 1 ? GAP / (Math.PI * (RING.outer + RING.inner)) : 0;
  let start = 0;
  return (
    <div class="chart-donut">
      <svg viewBox="0 0 96 96" width="96" height="96" role="img" aria-label={`Total ${total}`}>
        {segments.map(({ label, value, color }, at) => {
          const from = start;
          start += value / sum;
          return (
            <path
              key={at}
              style={colored(color)}
              d={pieceOf(from, Math.max(start - gap, from + 0.001))}
              data-tip={`${label}: ${shown(value)} (${Math.round((value / sum) * 100)}%)`}
            />
          );
        })}
        <circle class="chart-edge" cx="48" cy="48" r={RING.outer} />
        <circle class="chart-edge" cx="48" cy="48" r={RING.inner} />
        <text x="48" y="49" style={{ fontSize: `${Math.min(13, 90 / total.length)}px` }}>
          {total}
        </text>
        <text x="48" y="60" class="chart-total">
          Total
        </text>
      </svg>
      <SegmentList segments={segments} />
    </div>
  );
}

function Bars({ chart: { segments } }: { chart: SegmentChart }) {
  const most = Math.max(1, ...segments.map(({ value }) => value));
  return (
    <ul class="chart-rows chart-bars">
      {segments.map(({ label, value, color }, at) => (
        <li key={at} data-tip={`${label}: ${shown(value)}`}>
          <span class="chart-label">{label}</span>
          <span class="chart-track">
            <i style={colored(color, { width: `${barWidth(value, most)}%` })} />
          </span>
          <span class="chart-value">{shown(value)}</span>
        </li>
      ))}
    </ul>
  );
}
