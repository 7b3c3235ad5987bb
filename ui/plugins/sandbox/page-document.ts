/*
 * Turns a verified plug-in package into all that a cage needs to show its page. The planner parses
 * the entry document, refuses what the cage does not support, and sorts the rest into style
 * sheets, body nodes and scripts. Then each script text is hashed, and the hashes go into the
 * policy at the head of an otherwise empty document. That document holds just the bootstrap
 * script, which later builds the page from the plan and the files. Planning has to be finished
 * before the hashing, since a script that is missing from the policy does not run.
 */
import { toBase64 } from "../../../shared/base64";
import { encodeText } from "../../../shared/encode-text";
import { PluginHostError } from "../contracts/errors";
import type { VerifiedPluginSnapshot } from "../host/snapshot-check";
import { BOOTSTRAP_SCRIPT, LOADED_SCRIPT } from "./page-bootstrap";
import {
  checkEntryAttribute,
  rejectScriptSourceMap,
  resolveSandboxResource,
  rewriteSandboxStylesheet,
  type SandboxScriptKind,
  type SandboxStylesheet,
  sandboxScriptKind,
} from "./page-rules";

/** An element of the page, or a text. Addresses of package files are put in where the page is built. */
type PlannedNode =
  | string
  | {
      /**
       * Kept because the bootstrap makes elements by namespace; without it an SVG drawing in the
       * page would become unknown HTML elements.
       */
      readonly namespace: string | null;
      readonly name: string;
      /**
       * A string is set as it is. An object names a package file, for which the bootstrap puts in
       * the blob address.
       */
      readonly attributes: readonly (readonly [name: string, value: string | { readonly path: string }])[];
      readonly children: readonly PlannedNode[];
    };

/**
 * The bootstrap works through this in a fixed order: it adds the sheets, builds the body, waits
 * until each sheet has loaded or failed, and then adds the scripts.
 */
export interface SandboxBootstrapPlan {
  /**
   * Sheets of the manifest come first and those of the entry document after them, so at equal
   * weight the document's rules win. Their texts still hold tokens in place of file addresses.
   */
  readonly styles: readonly SandboxStylesheet[];
  readonly bodyAttributes: readonly (readonly [name: string, value: string])[];
  readonly body: readonly PlannedNode[];
  /** In the order in which they run. The policy admits exactly these texts. */
  readonly scripts: readonly { readonly kind: SandboxScriptKind; readonly source: string }[];
}

/** All that a cage gets to show a plug-in's page. */
export interface SandboxBootstrap {
  /**
   * Ties the parts together: it is on the bootstrap's script element, in the messages between page
   * and host, and at the start of the tokens in style sheets.
   */
  readonly bootstrapNonce: string;
  readonly csp: string;
  readonly srcdoc: string;
  readonly plan: SandboxBootstrapPlan;
  /**
   * Holds all files of the package, whether the entry names them or not, because scripts can ask
   * for them by path. The byte arrays are those of the snapshot, not copies.
   */
  readonly files: readonly { readonly path: string; readonly bytes: Uint8Array; readonly mediaType: string }[];
}

export async function buildSandboxBootstrapDocument(
  { manifest, files }: VerifiedPluginSnapshot,
  { bootstrapNonce = `bootstrap-${crypto.randomUUID()}` }: { readonly bootstrapNonce?: string } = {},
): Promise<SandboxBootstrap> {
  // The check also narrows the manifest's type, so that its entry and styles can be read below.
  if (manifest.runtime !== "sandboxed-page") {
    const message = "A verified sandboxed-page snapshot is required.";
    throw new PluginHostError("plugin.sandbox.snapshot-invalid", message);
  }
  const plan = new PagePlanner(files, bootstrapNonce).plan(manifest.entry, manifest.styles ?? []);
  const hashes: string[] = [];
  // The policy has neither a nonce nor 'unsafe-inline', so the bootstrap needs its hash there just
  // like the plug-in's scripts. The hash covers the exact text: one changed space and the browser
  // refuses the script.
  for (const text of [BOOTSTRAP_SCRIPT, ...plan.scripts.map(({ source }) => source)]) {
    hashes.push(await sandboxScriptHash(text));
  }
  const csp = buildSandboxContentPolicy(hashes);
  // The order matters: a policy in a meta element governs what comes after it, so it has to
  // precede the script. Its sources use single quotes and therefore fit inside the double-quoted
  // attribute.
  const head = [
    '<meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${csp}">`,
    '<meta name="viewport" content="width=device-width,initial-scale=1">',
    `<script data-quimbel-bootstrap-nonce="${bootstrapNonce}">${BOOTSTRAP_SCRIPT}</script>`,
  ].join("");
  return Object.freeze({
    ...{ bootstrapNonce, csp, plan },
    srcdoc: `<!doctype html><html><head>${head}</head><body></body></html>`,
    files: [...files].map(([path, bytes]) => ({ path, bytes, mediaType: sandboxMediaType(path) })),
  });
}

/** Lets the page run these scripts, show its own files, and nothing else. */
export function buildSandboxContentPolicy(hashes: readonly string[]): string {
  // Two scripts with the same text have the same hash, and one source admits both.
  const sources = [...new Set(hashes)];
  // Refuses an empty list and anything but a quoted hash, so that a keyword such as
  // 'unsafe-inline' cannot slip in as a source.
  if (sources.length === 0 || !sources.every((source) => /^'sha256-[A-Za-z0-9+/]+={0,2}'$/.test(source))) {
    throw new TypeError("Sandbox CSP requires exact SHA-256 script sources.");
  }
  // All starts from 'none'. Styles, images, fonts and media are opened for blob: alone, since that
  // is the kind of address the bootstrap makes for package files.
  return [
    ...["default-src 'none'", "base-uri 'none'", "connect-src 'none'", "form-action 'none'", "object-src 'none'"],
    ...["frame-src 'none'", "child-src 'none'", "worker-src 'none'", "manifest-src 'none'"],
    ...[`script-src ${sources.join(" ")}`, "script-src-attr 'none'", "style-src blob:", "style-src-attr 'none'"],
    ...["img-src blob:", "font-src blob:", "media-src blob:", "navigate-to 'none'"],
  ].join("; ");
}

/**
 * The single quotes belong to the result, because a policy reads a hash without them as a host
 * name.
 */
export async function sandboxScriptHash(text: string): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", encodeText(text));
  return `'sha256-${toBase64(new Uint8Array(digest))}'`;
}

/**
 * Keys are lower-case extensions without the dot; the lookup lowers the case of the path but not
 * of these keys.
 */
const MEDIA_TYPES: Readonly<Record<string, string>> = {
  avif: "image/avif",
  css: "text/css;charset=utf-8",
  gif: "image/gif",
  html: "text/html;charset=utf-8",
  htm: "text/html;charset=utf-8",
  jpeg: "image/jpeg",
  jpg: "image/jpeg",
  js: "text/javascript;charset=utf-8",
  mjs: "text/javascript;charset=utf-8",
  mp3: "audio/mpeg",
  mp4: "video/mp4",
  ogg: "audio/ogg",
  otf: "font/otf",
  png: "image/png",
  svg: "image/svg+xml",
  ttf: "font/ttf",
  wav: "audio/wav",
  webm: "video/webm",
  webp: "image/webp",
  woff: "font/woff",
  woff2: "font/woff2",
};

export function sandboxMediaType(path: string): string {
  // Without a dot, lastIndexOf gives -1, so the slice starts at 0 and the whole path is taken as
  // the extension.
  const extension = path.slice(path.lastIndexOf(".") + 1).toLowerCase();
  // A plain index would also find inherited members, so that a file called "a.constructor" would
  // get a function as its type.
  return Object.hasOwn(MEDIA_TYPES, extension) ? MEDIA_TYPES[extension]! : "application/octet-stream";
}

/** Elements that show a package file. Everything else that names an address is refused. */
const FILE_ATTRIBUTES: Readonly<Record<string, readonly string[]>> = {
  img: ["src"],
  audio: ["src"],
  source: ["src"],
  track: ["src"],
  video: ["src", "poster"],
};
/**
 * A selector list that is matched against the whole document at any depth. What a template holds
 * lies in a fragment outside of its child nodes, where the planner's walk would not see it.
 */
const REFUSED_ELEMENTS = "base, iframe, frame, frameset, object, embed, portal, template, noscript";

/** Takes the entry document apart into what the cage puts together again. */
class PagePlanner {
  /**
   * The paths of all package files; an address in the entry or in a sheet has to resolve to one of
   * them.
   */
  private readonly declared: ReadonlySet<string>;
  private readonly styles: SandboxStylesheet[] = [];
  /**
   * Filled while the document is walked, the head before the body, so the order of the list is the
   * order in the document.
   */
  private readonly scripts: SandboxBootstrapPlan["scripts"][number][] = [];

  constructor(
    private readonly files: ReadonlyMap<string, Uint8Array>,
    private readonly nonce: string,
  ) {
    this.declared = new Set(files.keys());
  }

  /**
   * Meant for one call on each planner, since the lists of styles and scripts grow with every
   * element read.
   */
  plan(entry: string, styles: readonly string[]): SandboxBootstrapPlan {
    for (const path of styles) this.addStyles(this.textOf(path), path);
    // A document made by the parser runs no scripts, and it has a head and a body even if the text
    // names neither.
    const page = new DOMParser().parseFromString(this.textOf(entry), "text/html");
    const refused = page.querySelector(REFUSED_ELEMENTS);
    if (refused) {
      const message = `Sandbox page entry documents cannot contain <${refused.localName}>.`;
      throw new PluginHostError("plugin.sandbox.entry-element-unsupported", message);
    }
    // Nothing of the head but its scripts and style sheets enters the plan. Other elements there,
    // such as a title, have their attributes checked and are then dropped.
    for (const element of page.head.children) this.readHead(element, entry);
    const bodyAttributes = [...page.body.attributes].map(({ name, value }) => {
      checkEntryAttribute(page.body, name);
      return [name, value] as const;
    });
    // Has to run before the next line reads the scripts, because walking the body is what collects
    // the ones in it.
    const body = this.planNodes(page.body, entry);
    const scripts = [...this.scripts, { kind: "module", source: LOADED_SCRIPT } as const];
    return Object.freeze({ styles: this.styles, bodyAttributes, body, scripts });
  }

  /**
   * Bytes that are not valid UTF-8 become replacement characters instead of an error.
   */
  private textOf(path: string): string {
    return new TextDecoder().decode(this.files.get(path));
  }

  /**
   * The path is the base for addresses in the sheet. The number of sheets so far keeps tokens of
   * different sheets apart: with the nonce "bootstrap-1", the first token of the first sheet is
   * "bootstrap-1-0-css-0".
   */
  private addStyles(text: string, path: string): void {
    const tokens = `${this.nonce}-${this.styles.length}`;
    this.styles.push(rewriteSandboxStylesheet(text, path, this.declared, tokens));
  }

  private readHead(element: Element, entry: string): void {
    if (this.takesPart(element, entry)) return;
    for (const { name } of element.attributes) checkEntryAttribute(element, name);
  }

  /** Whether the element was a script or a style sheet, which have lists of their own. */
  private takesPart(element: Element, entry: string): boolean {
    const { localName } = element;
    const named = element.getAttribute(localName === "link" ? "href" : "src");
    // A function, so that nothing is resolved for elements that are neither script nor sheet. A
    // heading has no address at all, and that of an image is resolved with its attributes.
    const path = () => resolveSandboxResource(entry, named ?? "", this.declared, "plugin.sandbox.entry");
    if (localName === "script") {
      // As in browsers, a src takes precedence over the text between the tags, even if the src is
      // empty.
      const source = named === null ? (element.textContent ?? "") : this.textOf(path());
      rejectScriptSourceMap(source);
      this.scripts.push({ kind: sandboxScriptKind(element), source });
      return true;
    }
    if (localName === "style") {
      // A style element has no file of its own, so its addresses are relative to the entry
      // document.
      this.addStyles(element.textContent ?? "", entry);
      return true;
    }
    // The rel has to be "stylesheet" alone, apart from case and outer spaces. Any other link
    // returns false and goes on to the attribute checks of the caller.
    if (localName !== "link" || element.getAttribute("rel")?.trim().toLowerCase() !== "stylesheet") return false;
    this.addStyles(this.textOf(path()), path());
    return true;
  }

  /**
   * Walks the tree depth first. An empty list drops a node, which is how comments, scripts and
   * style sheets vanish from the body.
   */
  private planNodes(parent: Element, entry: string): readonly PlannedNode[] {
    return [...parent.childNodes].flatMap((node): PlannedNode[] => {
      if (node.nodeType === Node.TEXT_NODE) return [node.textContent ?? ""];
      // Asking takesPart also records the script or sheet, so it may be asked once for each
      // element; a second call would make a script run twice.
      if (!(node instanceof Element) || this.takesPart(node, entry)) return [];
      const attributes = [...node.attributes].map(({ name, value }) => {
        // Attributes that name a file are resolved to a declared path and skip the general check,
        // which handles all the others.
        if (FILE_ATTRIBUTES[node.localName]?.includes(name)) {
          return [name, { path: resolveSandboxResource(entry, value, this.declared, "plugin.sandbox.entry") }] as const;
        }
        checkEntryAttribute(node, name);
        return [name, value] as const;
      });
      const { namespaceURI: namespace, localName: name } = node;
      return [{ namespace, name, attributes, children: this.planNodes(node, entry) }];
    });
  }
}
