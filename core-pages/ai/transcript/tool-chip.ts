/*
 * Makes the line that stands for a tool call and changes it as the call goes on. At first it holds
 * the tool's label, a short summary and a closed part with the input as JSON. Later updates find
 * the pieces by their class, set the state and fill in the result. The element itself holds all
 * there is to know: its state and the id of its call are data attributes.
 */
import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import type { ToolCallEvent } from "../../../ui/ai/assistant/contracts";
import { buildElement, shownText } from "../../../ui/kit/build-element";
import { createIcon } from "../../../ui/kit/icons";
import { isNoteId } from "../../../ui/vault/index/path-rules";

/** The words under which the states of a call show. */
const STATES = {
  pending: "Starting",
  "awaiting-confirm": "Waiting for you",
  validating: "Checking",
  running: "Running",
  ok: "Done",
  error: "Failed",
  declined: "Declined",
} as const;

/** For each tool. */
const DISPLAY_NAMES: Readonly<Record<string, string>> = {
  search_notes: "Search notes",
  read_note: "Read a note",
  resolve_title: "Find a note",
  list_folders: "Look at the folders",
  create_note: "Create a note",
  update_note: "Change a note",
  move_notes: "Move notes",
  get_canvas: "Read a canvas",
  update_canvas: "Change a canvas",
  vault_action: "Change many notes",
  list_meals: "Look at planned meals",
  list_recipes: "Look through recipes",
  plan_meals: "Plan meals",
  import_recipe: "Save a recipe",
  plan_plugin: "Customize now · plan",
  create_live_plugin: "Customize now · create",
  get_live_plugin: "Customize now · inspect",
  update_live_plugin: "Customize now · update",
  preview_live_plugin: "Customize now · preview",
  restore_plugin_revision: "Customize now · recover",
  read_plugin_diagnostics: "Customize now · diagnostics",
};

/** What a tool is called in the conversation. */
export function toolLabel(name: string): string {
  // A tool without an entry shows under its own name.
  return DISPLAY_NAMES[name] ?? name;
}

/**
 * So many permissions of a manifest are shown at most; those after them are left out.
 */
const MAX_PERMISSIONS = 32;

export interface ToolCallChipOptions {
  readonly id: string;
  readonly name: string;
  readonly input?: unknown;
  readonly isWrite?: boolean;
  /** What a note is called, if it is known. */
  readonly titleOf?: (noteId: string) => string | undefined;
}

/** One line for a call of a tool, which opens to show what went in and what came out. */
export function createToolCallChip(options: ToolCallChipOptions): HTMLElement {
  // Without input, the details show an empty object.
  const { id, name, input = {}, isWrite = false, titleOf } = options;
  const details = buildElement(
    "div",
    { class: "ai-chip-details", hidden: true },
    buildElement("pre", { class: "ai-chip-text", text: JSON.stringify(inputForDisplay(name, input), null, 2) }),
    buildElement("pre", { class: "ai-chip-text ai-chip-result", hidden: true }),
  );
  // The header is declared further down, which works because this runs at a click.
  const toggle = () => {
    details.hidden = !details.hidden;
    header.setAttribute("aria-expanded", String(!details.hidden));
  };
  const header = buildElement(
    "button",
    {
      type: "button",
      class: "ai-chip-header",
      "aria-expanded": "false",
      "data-tooltip": isWrite ? "Write tool — requires confirmation" : "Read tool",
      onClick: toggle,
    },
    createIcon("chevron-right", 14),
    buildElement("span", { class: "ai-chip-name", text: toolLabel(name) }),
    buildElement("span", { class: "ai-chip-summary", text: shownText(summarizeInput(name, input, titleOf)) }),
    buildElement("span", { class: "ai-chip-state", text: STATES.pending }),
  );
  return buildElement("div", { class: "ai-chip", "data-tool-call-id": id, "data-state": "pending" }, header, details);
}

/** Shows a new state of a call, and what it gave. */
export function updateToolCallChip(
  chip: HTMLElement | undefined,
  event: {
    readonly kind: ToolCallEvent["kind"];
    readonly result?: unknown;
    readonly error?: string | undefined;
    readonly progress?: string;
  },
): void {
  // An update for a call that has no chip is passed over.
  if (!chip) return;
  const { kind, result, error, progress } = event;
  // A kind without an entry leaves the state as it was. The test for "start" also narrows the
  // type, without which the lookup below wouldn't compile.
  if (kind !== "start" && Object.hasOwn(STATES, kind)) {
    chip.dataset.state = kind;
    // Words of progress stand in for the state's own word until the next update.
    chip.querySelector(".ai-chip-state")!.textContent = progress ?? STATES[kind];
  }
  // An update that brings neither, such as "running", leaves the result alone.
  if (result === undefined && error === undefined) return;
  const shown = chip.querySelector<HTMLElement>(".ai-chip-result")!;
  // This uncovers the result within the details, which stay closed until the header is clicked.
  shown.hidden = false;
  shown.classList.toggle("ai-chip-result--error", error !== undefined);
  if (error !== undefined) shown.textContent = `Error: ${error}`;
  else shown.textContent = typeof result === "string" ? result : JSON.stringify(result, null, 2);
}

/** What a call is about, in a few words. */
function summarizeInput(name: string, value: unknown, titleOf?: ToolCallChipOptions["titleOf"]): string {
  if (!isPlainObject(value)) return "";
  // A field of the wrong type counts as empty, so that a malformed call still gets its line.
  const text = (key: string) => (typeof value[key] === "string" ? (value[key] as string) : "");
  const count = (key: string) => (Array.isArray(value[key]) ? (value[key] as unknown[]).length : 0);
  const quoted = (words: string) => (words ? `"${words}"` : "");
  switch (name) {
    case "search_notes":
      return quoted(text("query"));
    case "read_note":
    case "get_canvas":
    case "update_note":
      // A known title shows in quotes. Without one the id stands there, shortened if it is long.
      return quoted(titleOf?.(text("id")) ?? "") || shortId(text("id"));
    case "resolve_title":
      return quoted(text("title"));
    case "move_notes":
      // Two ids and the folder "Plans" give "2 → Plans". A blank folder means the top one.
      return `${count("ids")} → ${text("target_folder").trim() || "the top folder"}`;
    case "create_note":
      // The type "recipe" and the title "Soup" give: recipe "Soup". With neither, "note" is left.
      return `${text("type") || "note"} ${quoted(text("title"))}`.trim();
    case "update_canvas":
      return `${count("nodes")} cards, ${count("edges")} arrows`;
    case "plan_plugin":
      return text("plugin_id") || "new customization";
    default:
      // Tools for plug-ins show which one they are about; the others show nothing.
      return name.includes("plugin") ? text("plugin_id") : "";
  }
}

function shortId(id: string): string {
  // An id of 36 characters becomes its first 8 and an ellipsis. What isn't a note id, such as a
  // path, stays whole, since its end may be what tells it apart.
  return id.length > 13 && isNoteId(id) ? `${id.slice(0, 8)}…` : id;
}

/** Sources of plug-ins are long, and say little here. */
function inputForDisplay(name: string, input: unknown): unknown {
  // Input of other tools, and input that isn't an object, is shown as it came.
  if (!name.includes("plugin") || !isPlainObject(input)) return input;
  const lengthOf = (value: unknown) => (typeof value === "string" ? value.length : 0);
  return Object.fromEntries(
    Object.entries(input).map(([key, value]) => {
      // A script of 1200 characters shows as "[javascript source: 1200 characters]". A value that
      // isn't a string counts as 0.
      if (key === "javascript" || key === "css") return [key, `[${key} source: ${lengthOf(value)} characters]`];
      if (key === "request") return [key, `[explicit requirements: ${lengthOf(value)} characters]`];
      if (key === "settings_schema") return [key, "[declarative settings schema]"];
      return [key, key === "manifest" ? shortManifest(value) : value];
    }),
  );
}

/**
 * Keeps five facts of a manifest and drops the rest. Of 40 permissions the first 32 remain, and of
 * the network entries just their number. A list of the wrong type counts as empty.
 */
function shortManifest(value: unknown): object {
  const { id, name, runtime, permissions, network } = asPlainObject(value);
  return {
    id,
    name,
    runtime,
    permissions: Array.isArray(permissions) ? permissions.slice(0, MAX_PERMISSIONS) : [],
    networkConnections: Array.isArray(network) ? network.length : 0,
  };
}
