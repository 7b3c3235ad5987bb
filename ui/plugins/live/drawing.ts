/*
 * Draws charts and lists of vector items, as SVG elements or on a canvas. One placing function
 * made from the points of all series scales a chart, so its series share one scale; each then
 * becomes bars, dots, or a line with dots. Vector items keep their own coordinates. In SVG a tone
 * becomes a class, while for a canvas the caller resolves it to a colour.
 */
import type { LiveUiNodeOf, LiveUiPoint, LiveUiSeries, LiveUiTone, LiveUiVectorItem } from "./ui-records";

const SVG = "http://www.w3.org/2000/svg";

/** The space of a chart, with room for its axes. */
const CHART = { width: 640, height: 360, left: 48, right: 608, bottom: 320, top: 40 } as const;
const BAR = { share: 0.7, min: 2, max: 40 } as const;
const STROKE = 2;

type SvgAttributes = Readonly<Record<string, string | number>>;

function svgElement(name: string, attributes: SvgAttributes = {}): SVGElement {
  const element = document.createElementNS(SVG, name);
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value));
  return element;
}

/** The colour comes from the theme, by a class for each tone. */
function inTone(element: SVGElement, tone: LiveUiTone, kind: "fill" | "stroke"): SVGElement {
  element.setAttribute("class", `quimbel-live-ui-${kind}-${tone}`);
  // SVG fills shapes unless told otherwise, which would turn a line into an area. The stroke keeps
  // its width however the view box is scaled.
  if (kind === "stroke") {
    element.setAttribute("fill", "none");
    element.setAttribute("vector-effect", "non-scaling-stroke");
  }
  return element;
}

export function drawLiveChart(svg: Element, { label, chart, series }: LiveUiNodeOf<"chart">): void {
  svg.setAttribute("role", "img");
  svg.setAttribute("aria-label", label);
  svg.setAttribute("viewBox", `0 0 ${CHART.width} ${CHART.height}`);
  const points = series.flatMap((each) => each.points);
  // Without points there is no range to scale by: `reduce` in `placeWithin` throws on an empty
  // array.
  if (points.length === 0) {
    const text = svgElement("text", { x: CHART.width / 2, y: CHART.height / 2, "text-anchor": "middle" });
    text.textContent = "No chart data";
    svg.replaceChildren(inTone(text, "muted", "fill"));
    return;
  }
  const place = placeWithin(points);
  // The corner is `left` and `bottom` of CHART written out, so it has to change with them. Both
  // arms reach beyond the plot.
  const axis = svgElement("path", { d: "M 48 24 V 320 H 620" });
  svg.replaceChildren(inTone(axis, "muted", "stroke"), ...series.flatMap((each) => drawSeries(chart, each, place)));
}

function placeWithin(points: readonly LiveUiPoint[]): (point: LiveUiPoint) => LiveUiPoint {
  const range = (name: "x" | "y") => {
    const values = points.map((point) => point[name]);
    // `Math.min` can't be passed directly, since `reduce` also hands over the index and the array,
    // which would give NaN.
    const least = values.reduce((a, b) => Math.min(a, b));
    // Equal values have a span of 0; taking 1 instead avoids 0 / 0 and puts them at the left or
    // bottom edge. With y from 10 to 30 the span is 20, so 20 lands at 320 - 0.5 * 280 = 180.
    return { least, span: values.reduce((a, b) => Math.max(a, b)) - least || 1 };
  };
  const [across, up] = [range("x"), range("y")];
  return ({ x, y }) => ({
    x: CHART.left + ((x - across.least) / across.span) * (CHART.right - CHART.left),
    y: CHART.bottom - ((y - up.least) / up.span) * (CHART.bottom - CHART.top),
  });
}

function drawSeries(
  chart: LiveUiNodeOf<"chart">["chart"],
  { tone, points }: LiveUiSeries,
  place: (point: LiveUiPoint) => LiveUiPoint,
): SVGElement[] {
  const placed = points.map(place);
  if (chart === "bar") {
    return placed.map(({ x, y }, index) => {
      // Behind the last point the gap is that of one x unit. With x from 0 to 20 a unit is 560 /
      // 20 = 28 wide and the bar 0.7 * 28 = 19.6; with x from 0 to 4 it would be 98, so it's cut
      // to 40.
      const next = placed[index + 1] ?? place({ x: points[index]!.x + 1, y: 0 });
      const width = Math.min(BAR.max, Math.max(BAR.min, BAR.share * Math.abs(next.x - x)));
      // The least value of the chart lies on the axis with height 0; one unit keeps it visible.
      const height = Math.max(1, CHART.bottom - y);
      return inTone(svgElement("rect", { x: x - width / 2, y: CHART.bottom - height, width, height }), tone, "fill");
    });
  }
  const dots = placed.map(({ x, y }) =>
    inTone(svgElement("circle", { cx: x, cy: y, r: chart === "scatter" ? 4 : 3 }), tone, "fill"),
  );
  if (chart === "scatter" || placed.length === 0) return dots;
  const line = svgElement("polyline", { points: pointsText(placed), "stroke-width": STROKE });
  return [inTone(line, tone, "stroke"), ...dots];
}

function pointsText(points: readonly LiveUiPoint[]): string {
  return points.map(({ x, y }) => `${x},${y}`).join(" ");
}

export function drawLiveVectorItem(item: LiveUiVectorItem): SVGElement {
  const isFilled = item.type === "text" || ("fill" in item && item.fill === true);
  return inTone(vectorShape(item), item.tone, isFilled ? "fill" : "stroke");
}

function vectorShape(item: LiveUiVectorItem): SVGElement {
  switch (item.type) {
    case "line": {
      const { x1, y1, x2, y2, width = STROKE } = item;
      return svgElement("line", { x1, y1, x2, y2, "stroke-width": width });
    }
    case "rect": {
      const { x, y, width, height } = item;
      return svgElement("rect", { x, y, width, height });
    }
    case "circle":
      return svgElement("circle", { cx: item.x, cy: item.y, r: item.radius });
    case "polyline":
      return svgElement("polyline", { points: pointsText(item.points), "stroke-width": item.width ?? STROKE });
    case "text": {
      const text = svgElement("text", { x: item.x, y: item.y });
      text.textContent = item.text;
      return text;
    }
  }
}

export function drawLiveSvg(svg: Element, { width, height, label, items }: LiveUiNodeOf<"svg">): void {
  svg.setAttribute("role", "img");
  svg.setAttribute("aria-label", label);
  svg.setAttribute("viewBox", `0 0 ${width} ${height}`);
  svg.setAttribute("width", String(width));
  svg.setAttribute("height", String(height));
  svg.replaceChildren(...items.map(drawLiveVectorItem));
}

export function paintLiveCanvas(
  canvas: HTMLCanvasElement,
  { width, height, label, items }: LiveUiNodeOf<"canvas">,
  colorOf: (tone: LiveUiTone) => string,
): void {
  // Setting the size also resets the bitmap and the drawing state, so each painting starts from an
  // empty canvas.
  canvas.width = width;
  canvas.height = height;
  canvas.setAttribute("role", "img");
  canvas.setAttribute("aria-label", label);
  const context = canvas.getContext("2d");
  if (!context) return;
  context.clearRect(0, 0, width, height);
  for (const item of items) {
    context.fillStyle = context.strokeStyle = colorOf(item.tone);
    paintItem(context, item);
  }
}

function paintItem(context: CanvasRenderingContext2D, item: LiveUiVectorItem): void {
  if (item.type === "text") {
    context.fillText(item.text, item.x, item.y);
    return;
  }
  // Without a new path the shapes of earlier items would be painted again in this item's colour.
  context.beginPath();
  if (item.type === "line" || item.type === "polyline") {
    const { x1, y1, x2, y2 } = item as Extract<LiveUiVectorItem, { readonly type: "line" }>;
    const points =
      item.type === "polyline"
        ? item.points
        : [
            { x: x1, y: y1 },
            { x: x2, y: y2 },
          ];
    // On an empty path the first `lineTo` only sets the starting point, so no `moveTo` is needed.
    for (const { x, y } of points) context.lineTo(x, y);
    context.lineWidth = item.width ?? STROKE;
    context.stroke();
    return;
  }
  if (item.type === "rect") context.rect(item.x, item.y, item.width, item.height);
  else context.arc(item.x, item.y, item.radius, 0, 2 * Math.PI);
  if (item.fill) context.fill();
  else context.stroke();
}
