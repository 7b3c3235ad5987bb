/** The messages between the application and a document that runs in an embed frame. */
const INIT = "quimbel-embed:init";
const THEME = "quimbel-embed:theme";
const READY = "quimbel-embed:ready";
const HEIGHT = "quimbel-embed:height";
const VERSION = 1;

const DEFAULT_EMBED_HEIGHT = 420;
const MIN_HEIGHT = 80;
const MAX_HEIGHT = 4000;

/** The colours that an embedded document gets to know, by name. */
const COLORS: Readonly<Record<string, string>> = {
  background: "--color-surface",
  raised: "--color-raised",
  border: "--color-border",
  text: "--color-text",
  muted: "--color-text-muted",
  accent: "--color-accent",
  link: "--color-link",
  danger: "--color-danger",
  success: "--color-success",
};

interface ThemeSnapshot {
  readonly theme: "light" | "dark";
  readonly colors: Readonly<Record<string, string>>;
}

/** The height of an embed: what the note says, else what the document asks for. */
export function resolveEmbedHeight(explicit?: number | null, reported?: number | null): number {
  const height = explicit ?? reported ?? DEFAULT_EMBED_HEIGHT;
  return Math.round(Math.min(Math.max(height, MIN_HEIGHT), MAX_HEIGHT));
}

/** The colours of the theme as plain colours, whatever form the theme gives them in. */
export function readEmbedThemeColors(element: Element): Readonly<Record<string, string>> {
  const probe = document.createElement("span");
  probe.hidden = true;
  element.append(probe);
  try {
    const style = getComputedStyle(element);
    const colors = Object.entries(COLORS).map(([name, variable]) => {
      probe.style.color = "";
      probe.style.color = style.getPropertyValue(variable).trim();
      return [name, probe.style.color === "" ? "" : getComputedStyle(probe).color] as const;
    });
    return Object.freeze(Object.fromEntries(colors));
  } finally {
    probe.remove();
  }
}

/** Tells a running frame about the theme, and hears how high its document wants to be. The answer ends that. */
export function connectEmbedFrame(
  frame: HTMLIFrameElement,
  options: { readonly explicitHeight?: number | null; readonly onHeight?: (height: number) => void } = {},
): () => void {
  const root = document.documentElement;
  let ended = false;
  let lastKey = "";
  let height = resolveEmbedHeight(options.explicitHeight);
  let reported: number | null = null;
  let pending = 0;

  const read = (): ThemeSnapshot => ({
    theme: root.dataset.theme === "light" ? "light" : "dark",
    colors: readEmbedThemeColors(root),
  });
  const send = (type: string, snapshot = read()) => {
    if (ended || !frame.contentWindow) return;
    lastKey = JSON.stringify(snapshot);
    frame.contentWindow.postMessage({ type, version: VERSION, ...snapshot }, "*");
  };
  const hear = (event: MessageEvent) => {
    if (!frame.contentWindow || event.source !== frame.contentWindow) return;
    const data = event.data as { type?: unknown; height?: unknown } | null;
    if (data?.type === READY) send(INIT);
    if (data?.type !== HEIGHT || typeof data.height !== "number" || !(data.height > 0)) return;
    reported = Math.min(data.height, MAX_HEIGHT);
    pending ||= requestAnimationFrame(() => {
      pending = 0;
      const next = resolveEmbedHeight(options.explicitHeight, reported);
      reported = null;
      if (next === height) return;
      height = next;
      options.onHeight?.(next);
    });
  };
  const greet = () => send(INIT);
  const observer = new MutationObserver(() => {
    const snapshot = read();
    if (JSON.stringify(snapshot) !== lastKey) send(THEME, snapshot);
  });

  window.addEventListener("message", hear);
  frame.addEventListener("load", greet);
  observer.observe(root, { attributes: true, attributeFilter: ["data-theme", "data-theme-preset", "style", "class"] });
  return () => {
    if (ended) return;
    ended = true;
    window.removeEventListener("message", hear);
    frame.removeEventListener("load", greet);
    observer.disconnect();
    cancelAnimationFrame(pending);
  };
}
