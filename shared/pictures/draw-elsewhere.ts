import { EMBED_SANDBOX, PICTURE_FRAME_PAGE } from "../html-embed/policies";

/** Only pictures that were made to take longer do. */
const PATIENCE_MS = 5000;
/** A busy machine takes long to start a process, whatever the picture is. */
const START_PATIENCE_MS = 30_000;
/** In pixels, of the longer side: sharp on a whole screen, and few enough to be kept. */
const SIDE = { least: 2048, most: 4096 };

interface DrawnPicture {
  readonly width: number;
  readonly height: number;
  /** A `data:` address of its points. */
  readonly address: string;
}

/** One after the other: each starts a process that may want all of the machine. */
let last: Promise<unknown> = Promise.resolve();

/**
 * Has a picture drawn where it can neither hold up the window nor use up its memory. The answer shows the same in
 * points, as large as the picture itself. Null when that can't be done in time.
 */
export function drawElsewhere(bytes: Uint8Array, type: string): Promise<Blob | null> {
  const drawn = last.then(() => drawInFrame(bytes, type));
  last = drawn;
  return drawn.then((picture) => picture && asSvg(picture));
}

function drawInFrame(bytes: Uint8Array, type: string): Promise<DrawnPicture | null> {
  return new Promise((resolve) => {
    const frame = document.createElement("iframe");
    const settle = (drawn: DrawnPicture | null) => {
      clearTimeout(late);
      window.removeEventListener("message", hear);
      frame.remove();
      resolve(drawn);
    };
    const hear = ({ source, data }: MessageEvent) => {
      if (!frame.contentWindow || source !== frame.contentWindow) return;
      if (data?.type === "quimbel-picture:ready" && !isDrawing) {
        isDrawing = true;
        clearTimeout(late);
        late = setTimeout(() => settle(null), PATIENCE_MS);
        frame.contentWindow.postMessage({ type: "quimbel-picture:draw", picture: { bytes, type, side: SIDE } }, "*");
      } else if (data?.type === "quimbel-picture:drawn") settle(readDrawn(data.drawn));
    };
    let isDrawing = false;
    let late = setTimeout(() => settle(null), START_PATIENCE_MS);
    window.addEventListener("message", hear);
    frame.hidden = true;
    frame.setAttribute("sandbox", EMBED_SANDBOX);
    frame.src = new URL(PICTURE_FRAME_PAGE, `${location.origin}/`).href;
    document.body.append(frame);
  });
}

/** Nothing that comes out of the frame is believed: the picture may have got hold of it. */
function readDrawn(value: Partial<DrawnPicture> | null): DrawnPicture | null {
  const { width, height, address } = value ?? {};
  const isSize = (size: unknown): size is number => typeof size === "number" && size > 0 && Number.isFinite(size);
  if (!isSize(width) || !isSize(height)) return null;
  return typeof address === "string" && /^data:image\/png;base64,[\w+/=]*$/.test(address)
    ? { width, height, address }
    : null;
}

/** Its points alone would be shown several times larger than the picture. */
function asSvg({ width, height, address }: DrawnPicture): Blob {
  const size = `width="${width}" height="${height}"`;
  const text = `<svg xmlns="http://www.w3.org/2000/svg" ${size}><image ${size} href="${address}"/></svg>`;
  return new Blob([text], { type: "image/svg+xml" });
}
