/** Draws every kind of chart: plain markup and one drawing, sharp at any size, with the figures beside the marks. */
import './charts.css';
import { written } from '../../datasets/notation.ts';
import { barWidth } from '../../solutions/page/planned-bar.tsx';
import type { ChartBlock, ChartSegment, ChartSeries, SegmentChart, SeriesChart } from '../charts.ts';

const shown = ({ value, form }: ChartSegment) => written(value, form);
/**
 * A missing figure shows as a dash, so it cannot be mistaken for a zero.
 */
const figure = (value: number | null, { form }: ChartSeries) => (value === null ? '—' : written(value, form));
/**
 * The color goes in as a CSS variable, so the style sheet decides whether it fills or strokes a
 * mark.
 */
const colored = (color: string, more: object = {}) => ({ '--color': color, ...more });

/**
 * The kind picks one drawing and at the same time narrows the block's type to what that drawing
 * takes.
 */
export function Chart({ block }: { block: ChartBlock }) {
  return (
    <figure class="chart" data-kind={block.kind}>
      <figcaption>
        {block.caption}
        {'about' in block && <span>{block.about}</span>}
      </figcaption>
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
    {series.map(({ key, label, color, all }) => (
      <li key={key} style={colored(color)}>
        {label} <b>{all}</b>
      </li>
    ))}
  </ul>
);

/**
 * One line per series under the label. The values are matched by position, so they must stand in
 * the order of the series.
 */
const figuresOf = (label: string, series: readonly ChartSeries[], values: readonly (number | null)[]) =>
  [label, ...series.map((one, at) => `${one.label}: ${figure(values[at]!, one)}`)].join('\n');
/**
 * Leaves out the gaps, which Math.max and Math.min would otherwise count as zeros.
 */
const known = (points: SeriesChart['points']) =>
  points.flatMap(({ values }) => values.filter((value) => value !== null));

interface BarRow {
  readonly label: string;
  readonly tip: string;
  readonly bars: readonly { readonly color: string; readonly value: number | null; readonly text: string }[];
}

/**
 * Needs at least one row, and as many bars in each as in the first, which sets the number of value
 * columns.
 */
function BarRows({ rows }: { rows: readonly BarRow[] }) {
  // One scale for all rows and series, so the bars can be compared across the whole chart. A gap
  // counts as zero here and still shows its dash.
  const most = Math.max(...rows.flatMap(({ bars }) => bars.map(({ value }) => value ?? 0)));
  return (
    <ul class="chart-rows" style={{ '--values': rows[0]!.bars.length }}>
      {rows.map(({ label, tip, bars }, at) => (
        <li key={at} data-tip={tip}>
          <span class="chart-label">{label}</span>
          <span class="chart-group">
            {bars.map(({ color, value }, place) => (
              <i key={place} style={colored(color, { width: `${barWidth(value ?? 0, most)}%` })} />
            ))}
          </span>
          {bars.map(({ text }, place) => (
            <span key={place} class="chart-value">
              {text}
            </span>
          ))}
        </li>
      ))}
    </ul>
  );
}

/**
 * The value is written after the spread, so each bar gets its point's own figure along with the
 * color of its series.
 */
function GroupedBars({ chart: { series, points } }: { chart: SeriesChart }) {
  const rows = points.map(({ label, values }) => ({
    label,
    tip: figuresOf(label, series, values),
    bars: series.map((one, at) => ({ ...one, value: values[at]!, text: figure(values[at]!, one) })),
  }));
  return (
    <>
      <BarRows rows={rows} />
      <Legend series={series} />
    </>
  );
}

/**
 * In units of the 320 by 130 drawing: the plot ends at 310 on the right and at 122 below. The grid
 * lines have the same left and right ends written out, so both must change together.
 */
const PLOT = { left: 10, top: 14, width: 300, height: 108 };
/**
 * Counts the steps between labels, so up to seven labels can stand below the plot.
 */
const MOST_LABELS = 6;
/** So many letters stand side by side below the plot. */
const MOST_LETTERS = 34;
/** More would hide the line. */
const MOST_DOTS = 50;

/**
 * Needs at least two points, because places along the axis are divided by the index of the last. A
 * gap adds nothing to its line, which runs straight on to the next known value.
 */
function Trend({ chart: { series, points } }: { chart: SeriesChart }) {
  const all = known(points);
  // Zero is inside the range whatever the figures are, and the top is at least 1. So the span
  // cannot be zero, not even when all values are zero or missing.
  const [top, bottom] = [Math.max(1, ...all), Math.min(0, ...all)];
  const span = top - bottom;
  const { form } = series[0]!;
  // On a small span the middle tick is often a fraction: from 0 to 5 it stands at 2.5, which would
  // be wrong without decimals.
  const scale = form.kind === 'duration' ? form : { ...form, decimals: span < 10 ? 2 : 0 };
  const last = points.length - 1;
  const x = (at: number) => PLOT.left + (at / last) * PLOT.width;
  // Width of the strip that reacts to the pointer. With 31 points it is 300 / 30 = 10, so
  // neighbours touch but do not overlap.
  const room = Math.min(16, PLOT.width / last);
  // More names than that nobody could read: the rest shows at the pointer. Where some go, the others stay whole.
  const longest = Math.max(...points.map(({ label }) => label.length)) + 2;
  // Up to seven points are all named. Beyond that the longest label decides: 8 letters and 2 for
  // the space make 10, and 34 / 10 leaves 3 steps.
  const most =
    points.length <= MOST_LABELS + 1 ? MOST_LABELS : Math.max(2, Math.floor(MOST_LETTERS / longest));
  // No more steps than there are intervals, or a point would be named twice and its key would
  // repeat.
  const steps = Math.min(most, MOST_LABELS, last);
  // Spreads the labels evenly and keeps both ends: 13 points in 3 steps name the points 0, 4, 8
  // and 12.
  const named = Array.from({ length: steps + 1 }, (_, step) => Math.round((step * last) / steps));
  const ticks = [bottom, bottom + span / 2, top];
  // The drawing counts downwards, so the value is taken off the lower edge: the top lands at 14
  // and the bottom at 122.
  const y = (value: number) => PLOT.top + PLOT.height - ((value - bottom) / span) * PLOT.height;
  return (
    <>
      <svg class="chart-trend" viewBox="0 0 320 130" role="img" aria-label="Line trend chart">
        {ticks.map((value) => (
          <line key={value} x1="10" x2="310" y1={y(value)} y2={y(value)} />
        ))}
        {series.map(({ key, color }, place) => (
          <polyline
            key={key}
            style={colored(color)}
            points={points
              .flatMap(({ values }, at) => (values[place] === null ? [] : `${x(at)},${y(values[place]!)}`))
              .join(' ')}
          />
        ))}
        {ticks.map((value) => (
          <text key={value} x="2" y={y(value) - 7}>
            {written(value, scale)}
          </text>
        ))}
        {points.map(({ label, values }, at) => (
          <g key={at} class="chart-point" data-tip={figuresOf(label, series, values)}>
            <rect x={x(at) - room / 2} y="0" width={room} height="130" />
            {points.length <= MOST_DOTS &&
              series.map(
                ({ key, color }, place) =>
                  values[place] !== null && (
                    <circle key={key} style={colored(color)} cx={x(at)} cy={y(values[place]!)} r="4" />
                  ),
              )}
          </g>
        ))}
      </svg>
      <ol class="chart-axis" style={{ '--slot': 1 / (steps + 1) }}>
        {named.map((at) => (
          <li key={at} style={{ '--at': at / last }}>
            {points[at]!.label}
          </li>
        ))}
      </ol>
      <Legend series={series} />
    </>
  );
}

/**
 * Undefined removes the attribute, so only segments below zero carry the mark for the style sheet.
 */
const SegmentList = ({ segments }: { segments: readonly ChartSegment[] }) => (
  <ul class="chart-segments">
    {segments.map((segment, at) => (
      <li key={at} style={colored(segment.color)} data-below={segment.value < 0 || undefined}>
        <span class="chart-label">{segment.label}</span>
        <b>{shown(segment)}</b>
      </li>
    ))}
  </ul>
);

/**
 * Widths are measured against the chart's total, not against the largest segment as in BarRows.
 */
function Stacked({ chart: { segments, total } }: { chart: SegmentChart }) {
  return (
    <>
      <div class="chart-stack">
        {segments.map((segment, at) => (
          <i
            key={at}
            style={colored(segment.color, { width: `${barWidth(segment.value, total)}%` })}
            data-tip={`${segment.label}: ${shown(segment)}`}
          />
        ))}
      </div>
      <SegmentList segments={segments} />
    </>
  );
}

/**
 * Radii around the centre at 48, so the outer edge just reaches the border of the 96 unit drawing.
 */
const RING = { outer: 48, inner: 29 };
/** Between two segments, in the drawing's units. */
const GAP = 2;

/** A piece of the ring, clockwise from the top; its ends in parts of the whole. Dashes on circles cost far more. */
function pieceOf(from: number, to: number): string {
  // An arc that ends where it began is not drawn at all. Stopping just short keeps a single
  // segment visible as a full ring.
  const end = Math.min(to, from + 0.9999);
  // Part 0 is the top and a quarter is the right side, since sine goes to x and the cosine is
  // taken off y.
  const at = (radius: number, part: number) => {
    const angle = 2 * Math.PI * part;
    return `${48 + radius * Math.sin(angle)} ${48 - radius * Math.cos(angle)}`;
  };
  // Two arcs join the same two points; beyond half the ring the longer one is meant.
  const isLong = end - from > 0.5 ? 1 : 0;
  const { outer, inner } = RING;
  // Clockwise along the outer edge, straight inwards, back along the inner edge and closed.
  return `M${at(outer, from)}A${outer} ${outer} 0 ${isLong} 1 ${at(outer, end)}L${at(inner, end)}A${inner} ${inner} 0 ${isLong} 0 ${at(inner, from)}Z`;
}

/** What is below zero has no part in the ring, but in the total and in the list. */
function Donut({ chart: { segments, total } }: { chart: SegmentChart }) {
  const parts = segments.filter(({ value }) => value > 0);
  // The shares are taken of this sum, not of the total: with 60, 40 and -10 the ring splits into
  // 60 and 40 percent.
  const whole = parts.reduce((sum, { value }) => sum + value, 0);
  const text = written(total, segments[0]!.form);
  // The gap as a part of the ring, measured halfway between the edges: 2 / (3.14 * 77) is about
  // 0.008. A lone segment has no neighbour and needs none.
  const gap = parts.length > 1 ? GAP / (Math.PI * (RING.outer + RING.inner)) : 0;
  // Grows while the pieces are drawn, so each begins where the one before it ended, in the order
  // of the list.
  let start = 0;
  return (
    <div class="chart-donut">
      <svg viewBox="0 0 96 96" width="96" height="96" role="img" aria-label={`Total ${text}`}>
        {parts.map((segment, at) => {
          const from = start;
          start += segment.value / whole;
          // A percentage shows only if every segment is in the ring; otherwise it would not fit
          // the total in the middle.
          const percent =
            parts.length === segments.length ? ` (${Math.round((segment.value / whole) * 100)}%)` : '';
          return (
            <path
              key={at}
              style={colored(segment.color)}
              d={pieceOf(from, Math.max(start - gap, from + 0.001))}
              data-tip={`${segment.label}: ${shown(segment)}${percent}`}
            />
          );
        })}
        <circle class="chart-edge" cx="48" cy="48" r={RING.outer} />
        <circle class="chart-edge" cx="48" cy="48" r={RING.inner} />
        <text x="48" y="46" style={{ fontSize: `${Math.min(13, 78 / text.length)}px` }}>
          {text}
        </text>
        <text x="48" y="60" class="chart-total">
          Total
        </text>
      </svg>
      <SegmentList segments={segments} />
    </div>
  );
}

/**
 * One bar per row in the same markup as the grouped bars, so the largest segment sets the scale.
 */
const Bars = ({ chart: { segments } }: { chart: SegmentChart }) => (
  <BarRows
    rows={segments.map((segment) => {
      const text = shown(segment);
      return { label: segment.label, tip: `${segment.label}: ${text}`, bars: [{ ...segment, text }] };
    })}
  />
);
