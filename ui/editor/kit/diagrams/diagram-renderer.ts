import type { DiagramPage } from "./diagram-engine";
import type { DiagramAnswer, DiagramOrder } from "./diagram-worker";

export interface DiagramRenderer {
  /** Fails when the text is no diagram. `id` becomes that of the drawing, and begins every id in it. */
  render(id: string, text: string, page: DiagramPage): Promise<string>;
}

/** A diagram that isn't drawn by then never will be. */
const DRAWING_LIMIT_MS = 20_000;
/** Drawings kept by their text and page, so that one that comes back into sight is there at once. */
const KEPT_DRAWINGS = 40;

let loading: Promise<DiagramRenderer> | null = null;
let lastId = 0;
const drawings = new Map<string, { readonly id: string; readonly svg: Promise<string> }>();

/** The one renderer of the window. It loads when the first diagram is met. */
export function loadDiagramRenderer(): Promise<DiagramRenderer> {
  loading ??= typeof Worker === "undefined" ? loadHere() : Promise.resolve(new DiagramWorkshop());
  return loading;
}

/** Draws a diagram for the page as it looks now, as the text of an SVG. Its ids are its own in the page. */
export async function renderMermaidSvg(text: string): Promise<string> {
  const page = readPage();
  const key = JSON.stringify([page, text]);
  let drawing = drawings.get(key);
  drawings.delete(key);
  if (!drawing) {
    const id = nextId();
    drawing = { id, svg: loadDiagramRenderer().then((renderer) => renderer.render(id, text, page)) };
    drawing.svg.catch(() => drawings.delete(key));
  }
  drawings.set(key, drawing);
  if (drawings.size > KEPT_DRAWINGS) drawings.delete(drawings.keys().next().value!);
  return (await drawing.svg).replaceAll(drawing.id, nextId());
}

function readPage(): DiagramPage {
  const root = document.documentElement;
  const fontFamily = getComputedStyle(root).getPropertyValue("--font-ui").trim() || "sans-serif";
  return { isDark: root.dataset["theme"] !== "light", fontFamily };
}

function nextId(): string {
  lastId += 1;
  return `quimbel-mermaid-${lastId}-`;
}

async function loadHere(): Promise<DiagramRenderer> {
  const { renderDiagram } = await import("./diagram-engine");
  return { render: renderDiagram };
}

interface Order extends Pick<DiagramOrder, "text" | "page"> {
  readonly resolve: (svg: string) => void;
  readonly reject: (error: Error) => void;
  timer?: ReturnType<typeof setTimeout>;
}

/** Hands diagrams to a worker. One that never ends is given up, and a new worker draws the others. */
class DiagramWorkshop implements DiagramRenderer {
  private worker: Worker | null = null;
  private readonly orders = new Map<string, Order>();

  render(id: string, text: string, page: DiagramPage): Promise<string> {
    return new Promise((resolve, reject) => {
      this.send(id, { text, page, resolve, reject });
    });
  }

  private send(id: string, order: Order): void {
    clearTimeout(order.timer);
    order.timer = setTimeout(() => this.giveUp(id), DRAWING_LIMIT_MS);
    this.orders.set(id, order);
    this.worker ??= this.hire();
    this.worker.postMessage({ id, text: order.text, page: order.page } satisfies DiagramOrder);
  }

  private hire(): Worker {
    const worker = new Worker(new URL("./diagram-worker.ts", import.meta.url), { type: "module" });
    worker.onmessage = ({ data }: MessageEvent<DiagramAnswer>) => {
      const order = this.take(data.id);
      if (data.svg === undefined) order?.reject(new Error(data.error));
      else order?.resolve(data.svg);
    };
    worker.onerror = () => {
      this.dismiss();
      for (const id of [...this.orders.keys()]) this.take(id)?.reject(new Error("The diagram renderer did not load."));
    };
    return worker;
  }

  private take(id: string): Order | undefined {
    const order = this.orders.get(id);
    clearTimeout(order?.timer);
    this.orders.delete(id);
    return order;
  }

  private giveUp(id: string): void {
    this.dismiss();
    this.take(id)?.reject(new Error("The diagram took too long to draw."));
    for (const [waiting, order] of [...this.orders]) this.send(waiting, order);
  }

  private dismiss(): void {
    this.worker?.terminate();
    this.worker = null;
  }
}
