import { buildElement } from "./build-element";
import "./toast.css";

export type ToastDismissReason = "action" | "close" | "timeout" | "programmatic";

export interface ToastAction {
  readonly label: string;
  readonly onClick: () => void;
}

export interface ToastOptions {
  /** The sentence to show; an empty one shows nothing. */
  readonly message: string;
  /** More to read, behind a link with this label. */
  readonly detail?: { readonly label: string; readonly text: string };
  readonly action?: ToastAction;
  readonly secondaryAction?: ToastAction;
  /** Milliseconds until the toast goes by itself, 6000 by default; 0 makes it stay. */
  readonly duration?: number;
  readonly onDismiss?: (event: { readonly reason: ToastDismissReason }) => void;
}

const CONTAINER_ID = "quimbel-toast-container";
const DEFAULT_DURATION_MS = 6000;
const LEAVING_MS = 200;
const SLOW_MS = 250;

/** Tells the user about an outcome without asking anything. The answer takes the toast away early. */
export function showToast(options: ToastOptions): (reason?: ToastDismissReason) => void {
  if (!options.message) return () => {};
  const actions = [options.action, options.secondaryAction].filter(
    (action) => typeof action?.onClick === "function",
  ) as ToastAction[];

  const toast = buildElement("div", { class: "kit-raised quimbel-toast" }, [
    buildElement("span", { class: "quimbel-toast-content" }, [
      buildElement("span", { class: "quimbel-toast-message", text: options.message }),
      ...buildDetail(options.detail),
    ]),
    actions.map(({ label, onClick }) =>
      buildElement("button", {
        type: "button",
        class: "quimbel-toast-action",
        text: label,
        onClick: () => {
          // It can still be pressed by key while it leaves.
          if (dismissed) return;
          callSafely(onClick);
          dismiss("action");
        },
      }),
    ),
    buildElement("button", {
      type: "button",
      class: "quimbel-toast-close kit-glyph",
      "aria-label": "Dismiss",
      text: "✕",
      onClick: () => dismiss("close"),
    }),
  ]);
  // Whoever came here with the keyboard goes back to where they were.
  toast.addEventListener("keydown", (event) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    event.stopPropagation();
    dismiss("close");
  });
  const container = toastContainer();
  container.append(toast);
  leaveFocusInSight(container);

  const duration = options.duration ?? DEFAULT_DURATION_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let dismissed = false;
  // Nobody is to lose an Undo while going for it.
  const wait = () => clearTimeout(timer);
  const count = () => {
    wait();
    if (duration > 0 && !dismissed) timer = setTimeout(() => dismiss("timeout"), duration);
  };
  for (const type of ["pointerenter", "focusin"]) toast.addEventListener(type, wait);
  for (const type of ["pointerleave", "focusout"]) toast.addEventListener(type, count);
  count();

  function dismiss(reason: ToastDismissReason = "programmatic"): void {
    if (dismissed) return;
    dismissed = true;
    clearTimeout(timer);
    callSafely(() => options.onDismiss?.({ reason }));
    toast.classList.add("quimbel-toast--leaving");
    setTimeout(() => toast.remove(), LEAVING_MS);
  }
  return dismiss;
}

export interface SlowWorkOptions {
  readonly delayMs?: number | undefined;
  /** Offers to cancel the task, which has to end before its next step once its signal is aborted. */
  readonly canCancel?: boolean;
}

/** Says what is going on while `task` runs, once that takes a while. */
export async function toastWhileSlow<T>(
  message: string,
  task: (signal: AbortSignal) => Promise<T>,
  { delayMs = SLOW_MS, canCancel = false }: SlowWorkOptions = {},
): Promise<T> {
  const stop = new AbortController();
  const cancel = { label: "Cancel", onClick: () => stop.abort() };
  let dismiss = () => {};
  const timer = setTimeout(() => {
    dismiss = showToast({ message, duration: 0, ...(canCancel && { action: cancel }) });
  }, delayMs);
  try {
    return await task(stop.signal);
  } finally {
    clearTimeout(timer);
    dismiss();
  }
}

/** Screen readers say only what comes into a place that was there before. */
export function installToasts(): void {
  toastContainer();
}

/** Something fixed to the window's lower edge. Messages find their place above it only if it comes before them. */
export function addBelowToasts(element: HTMLElement): void {
  toastContainer().before(element);
}

function toastContainer(): HTMLElement {
  const existing = document.getElementById(CONTAINER_ID);
  if (existing) return existing;
  // A new message is said without the others beside it.
  const container = buildElement("div", { id: CONTAINER_ID, role: "status", "aria-atomic": "false" });
  document.body.append(container);
  document.addEventListener("focusin", () => leaveFocusInSight(container));
  return container;
}

/** What is taller is a text or a list, of which enough is to be seen beside a message. */
const TALLEST_CONTROL = 60;
const GAP = 8;

/** A control that has the focus stays in sight: messages that would cover it stand above it. */
function leaveFocusInSight(container: HTMLElement): void {
  const focused = document.activeElement;
  if (container.childElementCount === 0 || container.contains(focused)) return;
  container.style.bottom = "";
  const control = focused?.getBoundingClientRect();
  if (!control || control.height > TALLEST_CONTROL) return;
  const isCovered = [...container.children].some((toast) => {
    const { left, right, top, bottom } = toast.getBoundingClientRect();
    return control.left < right && control.right > left && control.top < bottom && control.bottom > top;
  });
  if (isCovered) container.style.bottom = `${innerHeight - control.top + GAP}px`;
}

function buildDetail(detail: ToastOptions["detail"]): HTMLElement[] {
  if (!detail?.label || !detail.text) return [];
  const text = buildElement("span", { class: "quimbel-toast-detail", hidden: true, text: detail.text });
  const link = buildElement("button", {
    type: "button",
    class: "quimbel-toast-detail-link",
    "aria-expanded": "false",
    text: detail.label,
    onClick: () => {
      text.hidden = !text.hidden;
      link.setAttribute("aria-expanded", String(!text.hidden));
    },
  });
  return [link, text];
}

/** A caller's fault must not keep its toast on the screen. */
function callSafely(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error("[shell] a toast's callback failed", error);
  }
}
