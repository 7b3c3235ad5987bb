import { fileNameOf, isHiddenVaultPath, validateVaultRelativePath } from "../../../shared/fs/paths";
import { COMPANION_ENDINGS } from "../../records/files/companions";
import { PLUGIN_FOLDER } from "../../records/plugin-api/constants";

/** Tells the recipient of a shared folder which folders are shared, and by whom. */
const SHARED_WORKSPACE_FILE = ".quimbel/shared-workspace.json";

export type SidecarKind = keyof typeof COMPANION_ENDINGS;

export type VaultPathCategory =
  | { readonly path: null; readonly category: "invalid-path" }
  | {
      /** In the letter case in which it was given. */
      readonly path: string;
      readonly category:
        | "share-control"
        | "executable-plugin"
        | "credentials-settings"
        | "owner-internal-state"
        | "derived-metadata"
        | "ordinary-note"
        | "ordinary-asset";
    }
  | { readonly path: string; readonly category: "note-sidecar"; readonly sidecarKind: SidecarKind };

const SIDECARS = Object.entries(COMPANION_ENDINGS) as [kind: SidecarKind, ending: string][];

const EXECUTABLE_FOLDERS = new Set(["node_modules"]);
const EXECUTABLE_EXTENSIONS = new Set(
  (
    "app appimage apk bash bat bin cjs cmd com command cpl deb desktop dll dmg dylib elf exe hta jar js jse lnk mjs " +
    "msi msix node pif pkg pl ps1 psm1 py pyc rb reg rpm scr sh so url vbe vbs wasm wsf wsh zsh"
  ).split(" "),
);

const DERIVED_METADATA = [/^\.quimbel\/(index|cache|thumbnails)[./-]/, /^\.quimbel\/state\/file-references-v1\//];
/** Also "ai-secrets.json" and "general-settings.json", and the keys of locked notes. */
const CREDENTIALS = [
  /^\.quimbel\/sync-binding\.json$/,
  /^\.quimbel\/locker(\/|$)/,
  /^\.quimbel\/(.*[/-])?(settings|credentials|secrets|keys)[./-]/,
];

/** What kind of vault content a path names, and with that whether it may travel between devices and people. */
export function classifyVaultPath(path: string): VaultPathCategory {
  if (validateVaultRelativePath(path) === null) return { path: null, category: "invalid-path" };
  const lower = path.toLowerCase();
  const segments = lower.split("/");
  const has = (names: ReadonlySet<string>) => segments.some((segment) => names.has(segment));

  if (lower === SHARED_WORKSPACE_FILE) return { path, category: "share-control" };
  if (
    `${lower}/`.startsWith(`${PLUGIN_FOLDER}/`) ||
    has(EXECUTABLE_FOLDERS) ||
    EXECUTABLE_EXTENSIONS.has(extensionOf(lower))
  ) {
    return { path, category: "executable-plugin" };
  }
  if (segments.includes(".obsidian")) return { path, category: "credentials-settings" };
  const own = segments.indexOf(".quimbel");
  if (own >= 0) {
    const inside = segments.slice(own).join("/");
    const matches = (pattern: RegExp) => pattern.test(inside);
    if (DERIVED_METADATA.some(matches)) return { path, category: "derived-metadata" };
    return { path, category: CREDENTIALS.some(matches) ? "credentials-settings" : "owner-internal-state" };
  }
  // Systems and other programs keep their own state there. Whoever changed it for others could have them run something.
  if (isHiddenVaultPath(path)) return { path, category: "owner-internal-state" };
  const sidecarKind = sidecarKindOf(path);
  if (sidecarKind) return { path, category: "note-sidecar", sidecarKind };
  return { path, category: /\.(md|markdown)$/.test(lower) ? "ordinary-note" : "ordinary-asset" };
}

/** Which of a note's companion files a path names, or null. */
export function sidecarKindOf(path: string): SidecarKind | null {
  const name = fileNameOf(path).toLowerCase();
  // A name that is all ending belongs to no note.
  return SIDECARS.find(([, ending]) => name.endsWith(ending) && name !== ending)?.[0] ?? null;
}

/** The note to which a companion file belongs, such as a canvas. Whatever else lies there belongs to itself. */
export function noteBeside(path: string): string {
  const kind = sidecarKindOf(path);
  return kind ? `${path.slice(0, -COMPANION_ENDINGS[kind].length)}.md` : path;
}

/** The text after the last dot of a path's last name, in lower case. */
export function extensionOf(path: string): string {
  return /\.([^./]*)$/.exec(path)?.[1]?.toLowerCase() ?? "";
}
