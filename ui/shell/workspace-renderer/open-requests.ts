/*
 * Connects window events to the workspace's methods for opening things. Each listener checks that
 * its detail has what it needs and otherwise does nothing. Messages from frames take the same
 * path: passOnFrameMessage turns them into window events, which the listeners here then answer.
 * The function that listenForOpenRequests returns ends all of it at once.
 */
import type { AnchorRect, HoverFloatOptions, OpenTarget } from "../../records/workspace/page-context";
import { resolveOpenTarget } from "./open-targets";
import type { WorkspacePorts } from "./ports";
import type { Workspace } from "./workspace-contract";

interface Requests {
  "quimbel:open": { id?: string };
  "quimbel:openNewTab": { id?: string; title?: string };
  "quimbel:openFloating": { id?: string; title?: string };
  "quimbel:openItemFloating": { target?: OpenTarget; maximized?: boolean };
  "quimbel:openAsset": { path?: string; viewerId?: string; floating?: boolean; newTab?: boolean };
  "quimbel:openHoverFloat": { title?: string; anchorRect?: AnchorRect; options?: HoverFloatOptions };
  "quimbel:scheduleHoverDismiss": Record<string, never>;
}

/** The same requests as messages, from pages inside a frame, with the window event that each stands for. */
const FRAME_MESSAGES: Readonly<Record<string, keyof Requests>> = {
  openHoverFloat: "quimbel:openHoverFloat",
  scheduleHoverDismiss: "quimbel:scheduleHoverDismiss",
  openNewTab: "quimbel:openNewTab",
};

/**
 * Answers the window events by which the rest of the interface asks to open things. A request that is taken is
 * marked as handled where its sender has another way.
 */
export function listenForOpenRequests(workspace: Workspace, ports: WorkspacePorts): () => void {
  // One signal is shared by all listeners, the one for frame messages included, so a single abort
  // removes them together.
  const listeners = new AbortController();
  const { signal } = listeners;
  const on = <Name extends keyof Requests>(name: Name, answer: (detail: Requests[Name], event: Event) => void) => {
    // An event sent without a detail carries null, which the answers could not destructure; they
    // get an empty object instead.
    window.addEventListener(name, (event) => answer((event as CustomEvent).detail ?? {}, event), { signal });
  };

  on("quimbel:open", ({ id }) => {
    if (id) workspace.openInActiveLeaf("notes", { noteId: id });
  });
  on("quimbel:openNewTab", ({ id }) => {
    if (id) workspace.openInNewTab("notes", { noteId: id });
  });
  on("quimbel:openFloating", ({ id, title }) => {
    if (id) workspace.openFloat("notes", { noteId: id }, title || "Untitled");
  });
  on("quimbel:openItemFloating", ({ target, maximized }, event) => {
    if (!target) return;
    event.preventDefault();
    workspace.openItemInFloatingPane(target, { maximized: maximized === true });
  });
  on("quimbel:openAsset", ({ path, viewerId, floating, newTab }, event) => {
    const route = path ? resolveOpenTarget(ports, { kind: "asset", path, viewerId }) : null;
    if (!route) return;
    // Reached only once a route is found. For a file that no page can show the event stays
    // unhandled, and its sender can tell by what dispatchEvent returns.
    event.preventDefault();
    // Floating wins when a request asks for a new tab as well.
    if (floating) workspace.openFloat(route.pageId, route.params, route.label);
    else if (newTab) workspace.openInNewTab(route.pageId, route.params);
    else workspace.openInActiveLeaf(route.pageId, route.params);
  });
  on("quimbel:openHoverFloat", ({ title, anchorRect, options }) => {
    if (title && anchorRect) workspace.openHoverFloat(title, anchorRect, null, options);
  });
  on("quimbel:scheduleHoverDismiss", () => workspace.scheduleTopHoverDismiss());
  window.addEventListener("message", passOnFrameMessage, { signal });
  return () => listeners.abort();
}

/** Frames show foreign pages too: only the application's own are heard. */
function passOnFrameMessage(event: MessageEvent): void {
  const { origin, source } = event;
  if (origin !== window.location.origin) return;
  // The sender must be the window of an iframe in this very document; a frame nested inside such a
  // frame does not count.
  const ownFrame = [...document.querySelectorAll("iframe")].some((frame) => frame.contentWindow === source);
  const { data } = event;
  if (!ownFrame || typeof data !== "object" || data === null) return;
  const { type, ...detail } = data as { type?: unknown };
  // Looks at own keys only, so a type such as "toString" finds nothing inherited. { type:
  // "openNewTab", id: "n1" } goes out as "quimbel:openNewTab" with the detail { id: "n1" }.
  const name = typeof type === "string" && Object.hasOwn(FRAME_MESSAGES, type) ? FRAME_MESSAGES[type] : undefined;
  if (name) window.dispatchEvent(new CustomEvent(name, { detail }));
}
