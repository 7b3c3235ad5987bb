import type { InkPoint, InkStrokeGeometry } from "../contracts/geometry";

export type InkPath = Pick<CanvasPath, "arc" | "closePath" | "lineTo" | "moveTo">;

/** Adds the discs and quadrilaterals of a stroke. All turn the same way, so filling them gives their union. */
export function appendGeometryPath(path: InkPath, { discs, quads }: InkStrokeGeometry, { x, y }: InkPoint): void {
  for (let at = 0; at < discs.length; at += 3) {
    appendDisc(path, x + discs[at]!, y + discs[at + 1]!, discs[at + 2]!);
  }
  for (let at = 0; at < quads.length; at += 8) {
    path.moveTo(x + quads[at]!, y + quads[at + 1]!);
    for (let corner = 2; corner < 8; corner += 2) path.lineTo(x + quads[at + corner]!, y + quads[at + corner + 1]!);
    path.closePath();
  }
}

/** In pixels: closer samples are one, and a line may be so much wider or thinner than the ink. */
const CLOSE = 0.6;
const SAME_WIDTH = 0.25;
/**
 * The ends and corners of thinner lines can't be told from round ones, which take longer to draw. They must not be
 * pointed: a spike would reach beyond the bounds of the stroke, and stay when it is erased.
 */
const ROUND_WIDTH = 2;

/**
 * Draws opaque ink as lines of a few widths. That looks like the filled shape of the stroke for a tenth of the work:
 * a pen tells its place more often than there are pixels.
 */
export function drawInkLines(
  context: CanvasRenderingContext2D,
  { discs }: InkStrokeGeometry,
  { x, y }: InkPoint,
  pixelsPerUnit: number,
): void {
  const last = discs.length - 3;
  const close = CLOSE / pixelsPerUnit;
  const same = SAME_WIDTH / pixelsPerUnit;
  let [thinnest, widest] = [discs[2]!, discs[2]!];
  let [px, py] = [x + discs[0]!, y + discs[1]!];
  const stroke = () => {
    const width = thinnest + widest;
    const isRound = width * pixelsPerUnit > ROUND_WIDTH;
    context.lineWidth = width;
    context.lineCap = isRound ? "round" : "butt";
    context.lineJoin = isRound ? "round" : "bevel";
    context.stroke();
  };
  context.beginPath();
  context.moveTo(px, py);
  for (let at = 3; at <= last; at += 3) {
    const [cx, cy, radius] = [x + discs[at]!, y + discs[at + 1]!, discs[at + 2]!];
    if (Math.abs(cx - px) + Math.abs(cy - py) < close && at < last && radius <= widest) continue;
    if (Math.max(widest, radius) - Math.min(thinnest, radius) > same) {
      // Lines of two widths share a piece, so that nothing opens between them.
      context.lineTo(cx, cy);
      stroke();
      context.beginPath();
      context.moveTo(px, py);
      [thinnest, widest] = [radius, radius];
    }
    thinnest = Math.min(thinnest, radius);
    widest = Math.max(widest, radius);
    context.lineTo(cx, cy);
    [px, py] = [cx, cy];
  }
  stroke();
}

function appendDisc(path: InkPath, x: number, y: number, radius: number): void {
  path.moveTo(x + radius, y);
  path.arc(x, y, radius, 0, 2 * Math.PI);
  path.closePath();
}
