/*
 * Draws traces with separate time stamps onto a uPlot canvas. uPlot gets only a dummy series and
 * supplies scales, axes and the conversion between values and pixels; its draw hook then paints
 * each trace and calls onDrawn. The current frame and axis title live in the closure of
 * CreateChart: show replaces them and sets the data again, which makes uPlot ask for the ranges
 * anew. Whoever creates a chart must call destroy, or the theme listener and the size observer
 * stay behind.
 */
import uPlot from 'uplot';
import 'uplot/dist/uPlot.min.css';
import { USE_GROUPING } from '../../PageCommon/Values/NumberGrouping';
import { Thinned, TimeOfDay, ValueRange, type Frame, type Trace } from './Traces';

const MAX_TIME_LABELS = 8;
const TIME_LABEL_WIDTH = 90;
/** The chart's own steps go from one minute to five, which leaves ten minutes with two labels. */
const TIME_STEPS_MS = [
    ...[1, 2, 5, 10, 15, 30].map(seconds => seconds * 1000),
    ...[1, 2, 5, 10, 15, 30].map(minutes => minutes * 60_000),
    ...[1, 2, 3, 6, 12].map(hours => hours * 3_600_000),
    ...[1, 2, 7, 30, 90, 180].map(days => days * 86_400_000),
];
const LINE_WIDTH = 2;
const POINT_RADIUS = 3;
const SILENCE_DASHES = [2, 4];
/**
 * Appended to the trace's colour as its alpha digits, so that colour must be written as six hex
 * digits: #336699 becomes #33669922.
 */
const POINT_OPACITY = '22';
const VALUE_FORMAT = new Intl.NumberFormat(undefined, { maximumFractionDigits: 6, useGrouping: USE_GROUPING });

/** A value that lies off the scale stands at its edge. */
const heightOf = (plot: uPlot, value: number, isOnCanvas = false): number =>
    plot.valToPos(Math.min(Math.max(value, plot.scales.y?.min ?? value), plot.scales.y?.max ?? value), 'y', isOnCanvas);

/** Each trace has times of its own, which the library's series can't: it draws the axes, and we the traces. */
function drawTrace(plot: uPlot, { color, samples }: Trace, { from, to }: Frame): void {
    const { ctx, bbox } = plot;
    const radius = POINT_RADIUS * uPlot.pxRatio;
    // True while the dots would fit side by side. With a radius of 3 on a plot 600 pixels wide, 99
    // samples need 594 and get dots, 100 need 600 and do not.
    const hasRoomForPoints = samples.length * radius * 2 < bbox.width;
    const [line, silences, points, arrows] = [new Path2D(), new Path2D(), new Path2D(), new Path2D()];
    // The last argument asks for canvas pixels, which the context draws in, rather than CSS
    // pixels.
    const placeOf = (ts: number, value: number) => [plot.valToPos(ts, 'x', true), heightOf(plot, value, true)] as const;
    const { min = -Infinity, max = Infinity } = plot.scales.y ?? {};
    // One column's share of time: a frame of 60,000 ms on 600 pixels gives 100 ms.
    const drawn = Thinned(samples, (to - from) / bbox.width).map(sample => {
        const { ts, value } = sample;
        if (value === null || (value >= min && value <= max)) return sample;
        // An arrow out of the chart: a line along its edge would pass for a value.
        const [x, y] = placeOf(ts, value);
        // Canvas heights grow downwards. Above the scale, y is the top edge and the base lies two
        // radii below it, so the tip points up; below the scale it is the reverse.
        const base = y + (value > max ? 2 : -2) * radius;
        arrows.moveTo(x, y);
        for (const side of [-radius, radius]) arrows.lineTo(x + side, base);
        return { ...sample, value: null };
    });
    drawn.forEach(({ ts, value, endsSilence }, index) => {
        if (value === null) return;
        const [x, y] = placeOf(ts, value);
        const [before, after] = [drawn[index - 1], drawn[index + 1]];
        // Joins the values on both sides of a silence. After a null there is no place to start
        // from, so that gap stays empty.
        if (endsSilence && before?.value != null) {
            silences.moveTo(...placeOf(before.ts, before.value));
            silences.lineTo(x, y);
        }
        const starts = endsSilence || before?.value == null;
        if (starts) line.moveTo(x, y);
        else line.lineTo(x, y);
        // A value with no line to either side would be invisible, so it gets its dot even when
        // there is no room for the others.
        if (!hasRoomForPoints && !(starts && (after?.value == null || after.endsSilence))) return;
        // Starts at the rightmost point of the circle, where the arc begins; otherwise a line
        // would join it to the previous dot.
        points.moveTo(x + radius, y);
        points.arc(x, y, radius, 0, 2 * Math.PI);
    });
    // Keeps the colours, widths and dashes from leaking into the next trace and uPlot's own
    // drawing.
    ctx.save();
    Object.assign(ctx, { strokeStyle: color, fillStyle: color + POINT_OPACITY, lineJoin: 'bevel' });
    ctx.lineWidth = LINE_WIDTH * uPlot.pxRatio;
    ctx.stroke(line);
    ctx.lineWidth = uPlot.pxRatio;
    ctx.fill(points);
    ctx.stroke(points);
    ctx.fillStyle = color;
    ctx.fill(arrows);
    // Nobody knows what the value did meanwhile.
    ctx.setLineDash(SILENCE_DASHES.map(length => length * uPlot.pxRatio));
    // Drawn last, because the dash pattern applies to every stroke after it is set.
    ctx.stroke(silences);
    ctx.restore();
}

/** A chart that fills the element. `onDrawn` is told when places on it have moved. */
export function CreateChart(element: HTMLElement, first: Frame, onDrawn: () => void) {
    let frame = first;
    let title = '';
    // Returns a function, so that a colour is read again whenever uPlot asks for it and follows
    // the theme. The font is read just once.
    const token = (name: string) => () => getComputedStyle(element).getPropertyValue(name);
    const font = `12px ${token('--font-text')()}`;
    const axis: uPlot.Axis = {
        font,
        labelFont: font,
        labelSize: 16,
        stroke: token('--text-muted'),
        grid: { stroke: token('--border-subtle'), width: 1 },
        ticks: { show: false },
    };
    const size = () => ({ width: element.clientWidth, height: element.clientHeight });
    // Two points at the ends of the frame give uPlot data to work with. Their zeros are not
    // painted, as the series has no paths or points, and do not affect the range, which comes from
    // ValueRange.
    const ends = (): uPlot.AlignedData => [
        [frame.from, frame.to],
        [0, 0],
    ];

    const plot = new uPlot(
        {
            ...size(),
            ms: 1,
            padding: [8, 36, 0, 0],
            legend: { show: false },
            cursor: { show: false },
            series: [{}, { paths: () => null, points: { show: false } }],
            scales: { x: { range: () => [frame.from, frame.to] }, y: { range: () => ValueRange(frame) } },
            axes: [
                {
                    ...axis,
                    label: 'Time',
                    size: 22,
                    incrs: TIME_STEPS_MS,
                    // The least distance between labels. At a width of 1400 it is 1400 / 7 = 200,
                    // at 350 the floor of 90 applies.
                    space: (_, __, ___, ____, width) => Math.max(TIME_LABEL_WIDTH, width / (MAX_TIME_LABELS - 1)),
                    values: (_, times) => times.map(TimeOfDay),
                },
                {
                    ...axis,
                    label: () => title,
                    // Long numbers would widen the axis: 1234567890123 is written as 1.23e+12.
                    values: (_, values) =>
                        values.map(value => (Math.abs(value) < 1e12 ? VALUE_FORMAT.format(value) : value.toExponential(2))),
                    // Makes room for the longest label, at 7 pixels a character: six characters
                    // take 14 + 42 = 56. Before there are labels, two characters are assumed.
                    size: (_, labels) => 14 + 7 * Math.max(2, ...(labels ?? []).map(label => label.length)),
                },
            ],
            hooks: {
                draw: [drawing => frame.traces.forEach(trace => drawTrace(drawing, trace, frame)), onDrawn],
            },
        },
        ends(),
        element,
    );

    // An element that is not displayed has no width; the plot then keeps its last size.
    const sizes = new ResizeObserver(() => element.clientWidth > 0 && plot.setSize(size()));
    sizes.observe(element);
    const theme = matchMedia('(prefers-color-scheme: dark)');
    // Setting the data makes uPlot work out both ranges and paint again, which also picks up new
    // theme colours.
    const redraw = () => plot.setData(ends());
    theme.addEventListener('change', redraw);
    // The plot's box is in canvas pixels, so it is divided by the pixel ratio to match places on
    // the page.
    const inset = () => ({ x: plot.bbox.left / uPlot.pxRatio, y: plot.bbox.top / uPlot.pxRatio });

    return {
        show(next: Frame, axisTitle: string): void {
            // Must come before the redraw, which reads both through the closures above.
            [frame, title] = [next, axisTitle];
            redraw();
        },
        /** Places are pixels from the element's corner. */
        timeAt: (x: number) => plot.posToVal(x - inset().x, 'x'),
        // The inverse of timeAt: both count the space left of the plot. With an inset of 50, a
        // time 100 pixels into the plot stands at 150.
        xOf: (ts: number) => inset().x + plot.valToPos(ts, 'x'),
        yOf: (value: number) => inset().y + heightOf(plot, value),
        destroy(): void {
            theme.removeEventListener('change', redraw);
            sizes.disconnect();
            plot.destroy();
        },
    };
}
