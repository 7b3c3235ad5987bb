/*
 * Turns the facts of a package review into the elements that somebody reads before approving it.
 * The main function lays out the sections in reading order: how far the plugin can reach, what
 * changed since the last approval, what it may do and connect to, its code, and the exact identity
 * of the package. Sections without content are passed on as false or null in place of an element.
 * Nothing is decided or stored here, and the list and fact builders are exported for other views
 * to share.
 */
import { buildElement } from "../../kit/build-element";
import { createChangedLines } from "../../kit/changed-lines";
import { createIcon } from "../../kit/icons";
import type { PackageReview, ReviewChange } from "./package-review";
import { permissionText } from "./permission-texts";

/** What somebody reads before they let a package run: what it may do, and what is new about it. */
export function createTrustReview(review: PackageReview, inherited: HTMLElement | null = null): HTMLElement {
  const { candidate, permissions, origins, files, code, update } = review;
  // Chooses the wording as well as the warning. A native plugin has full access, so its
  // permissions are worded as what it says it will do, while for others they are worded as what it
  // will be able to do.
  const isNative = candidate.runtime === "native";
  return buildElement(
    "div",
    { class: "plugin-review" },
    isNative && createWarning(),
    candidate.runtime === "live-sandboxed" && buildElement("p", { text: LIVE_CAGE }),
    update && createUpdate(review, update),
    createList(isNative ? "It says that it will" : "It will be able to", permissions.map(permissionText), {
      empty: "Show its own content only",
    }),
    origins.length > 0 && createList(isNative ? "It wants to connect to" : "It can connect to", origins),
    inherited,
    code &&
      buildElement("details", { class: "plugin-review-code" }, [
        buildElement("summary", { text: code.before === null ? "Its code" : "What has changed in its code" }),
        createChangedLines(code.before ?? "", code.text),
      ]),
    buildElement("details", { class: "plugin-review-exact" }, [
      buildElement("summary", { text: "Exactly what you approve" }),
      buildElement("dl", { class: "plugin-facts" }, [
        createFact("Plugin", `${candidate.id} ${candidate.version}`),
        createFact("Package", candidate.digest ?? ""),
        files.length > 0 && createFact("Files", files.join("\n")),
      ]),
    ]),
  );
}

const LIVE_CAGE =
  "The plugin runs in a sandbox with no direct access to the app. It syncs to your other devices, but each device asks for your OK before running it.";

function createWarning(): HTMLElement {
  return buildElement("div", { class: "kit-notice kit-notice--warning" }, [
    createIcon("warning"),
    buildElement("p", null, [
      buildElement("strong", { text: "This plugin gets full access. " }),
      "It runs as a part of Quimbel: it can read, change and delete everything in your vault, and send it anywhere.",
    ]),
  ]);
}

/**
 * Lists the differences in a fixed order: version, permissions, origins, files. Without origins to
 * compare, that part is left out silently; without files, a sentence says why, so that silence
 * isn't read as no change.
 */
function createUpdate(
  { candidate, permissions }: PackageReview,
  { version, files, origins, permissions: changes }: NonNullable<PackageReview["update"]>,
): HTMLElement {
  // An update may keep its number: 1.2 to 1.2 gives "Still version 1.2", while 1.2 to 1.3 gives
  // "Version 1.2 → 1.3".
  const versions =
    version === candidate.version ? `Still version ${version}` : `Version ${version} → ${candidate.version}`;
  // Permission names become readable words first, because describeChange builds its sentence from
  // the name as it stands.
  const wanted = changes.map((change) => ({ ...change, name: permissionText(change.name) }));
  const parts = [
    versions,
    ...wanted.map(describeChange("Wants to", "No longer wants to")),
    ...(origins ?? []).map(describeChange("Wants to connect to", "No longer connects to")),
    ...(files ?? []).map(({ kind, name }) => `${FILE_CHANGES[kind]} ${name}`),
  ];
  const isSameAccess = changes.length === 0 && permissions.length > 0;
  return createList("What has changed since your last OK", [
    ...parts,
    ...(isSameAccess ? ["It asks for nothing more than before"] : []),
    ...(files ? [] : ["The files can’t be compared, because this device no longer has the earlier ones"]),
  ]);
}

const FILE_CHANGES = { added: "New file:", removed: "Removed file:", changed: "Changed file:" } as const;

/**
 * Takes the two openings once and returns a mapper for a whole list. Any kind other than "removed"
 * gets the first opening.
 */
function describeChange(added: string, removed: string) {
  return ({ kind, name }: ReviewChange) => {
    // The name continues a sentence, so "Read notes" becomes "read notes" after "Wants to". What
    // starts with "http" is an address and keeps its letters.
    const text = name.startsWith("http") ? name : name.charAt(0).toLowerCase() + name.slice(1);
    return `${kind === "removed" ? removed : added} ${text}`;
  };
}

export function createList(
  title: string,
  items: readonly string[],
  { empty }: { readonly empty?: string } = {},
): HTMLElement {
  const shown = items.length === 0 && empty !== undefined ? [empty] : items;
  return buildElement("div", { class: "plugin-list-block" }, [
    buildElement("h3", { text: title }),
    buildElement(
      "ul",
      null,
      shown.map((text) => buildElement("li", { text })),
    ),
  ]);
}

/**
 * Each name and value sit in a div of their own, which HTML allows inside a dl and which lets a
 * pair be styled as one.
 */
export function createFact(name: string, value: string): HTMLElement {
  return buildElement("div", null, [buildElement("dt", { text: name }), buildElement("dd", { text: value })]);
}
