/*
 * Checks what a plug-in registers during one activation against its manifest, and keeps what
 * passes as frozen records. The register methods lead to one private path: the kind's entry in
 * RULES judges the registration, its fields are compared with the declaration, the owner is asked
 * about the global ID, and the record is stored under its local ID. Registering needs the open
 * state. Sealing first demands that nothing declared is missing, and ends registration, while
 * removal stays possible. Removals go on to the owner together with the token that the two share.
 */
import { isPlainObject } from "../../../shared/json/values";
import { RENDERER_MODES } from "../../records/plugin-api/coherence";
import type { PluginPermission } from "../../records/plugin-api/constants";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { Disposable } from "../../records/plugin-api/method-types";
import type { ContributionRegistrations } from "../../records/plugin-api/native-api";
import { PluginContributionError } from "../contracts/errors";
import {
  type CommandRecord,
  type ContributionGeneration,
  type ContributionRecord,
  type ContributionRecords,
  REGISTRY_KINDS,
  type RegistryKind,
} from "../contracts/registry";
import { validatePresentationOptionsSchema } from "./presentation-options";

/** What a generation asks of the registry to which it belongs. */
export interface GenerationOwner {
  /**
   * Returns nothing, so an owner can object only by throwing. The question comes before the record
   * is stored, so a refusal leaves the generation as it was.
   */
  assertGlobalIdAvailable(globalId: string, pluginId: string): void;
  get(kind: RegistryKind, globalId: string): ContributionRecord | null;
  removeOwnedRecord(record: ContributionRecord, token: symbol): void;
  removeGeneration(generation: ContributionRegistry, token: symbol): boolean;
}

export interface GenerationOptions {
  readonly owner: GenerationOwner;
  /** Known to the generation and its registry alone: it proves a removal. */
  readonly token: symbol;
  readonly generationId: string;
  readonly manifest: PluginManifestV2;
  /**
   * Asked anew at each registration, so that a scope which has ended refuses more even before this
   * generation is disposed. Without it, only the generation's own state counts.
   */
  readonly scopeDisposed?: () => boolean;
}

/** Whatever a plug-in hands in: no member of it can be relied on. */
type Registration = Readonly<Record<string, unknown>>;
/**
 * The shape is asserted by a cast in declarations(), not tested here. It relies on a manifest that
 * was checked before it came in.
 */
type Declaration = Readonly<Record<string, unknown>> & { readonly id: string; readonly title: string };

/**
 * Says for one kind which fields are compared, and from which side the record takes them. What is
 * in `declared` is also in `compared`, so both sides agree on it by the time the record is made.
 */
interface KindRules {
  /** What the registration has to repeat of its declaration, so that authors notice where the two part. */
  readonly compared: readonly string[];
  /** What of the declaration belongs to the record. */
  readonly declared?: readonly string[];
  /** What the registration adds to it. */
  readonly added: readonly string[];
  /**
   * Refuses by throwing; a return means consent. It runs before anything else is tested, so the
   * registration may still be undefined or an array here.
   */
  check(registration: Registration | undefined, manifest: PluginManifestV2, run: unknown): void;
}

/** One activation's contributions. They come into the application together, when the registry commits them. */
export class ContributionRegistry implements ContributionGeneration {
  readonly pluginId: string;
  readonly generationId: string;
  readonly manifest: PluginManifestV2;
  /**
   * Keyed by the ID alone, without the kind. A view "main" and a command "main" of one plug-in
   * therefore collide, and the second is refused as a duplicate.
   */
  private readonly byLocalId = new Map<string, ContributionRecord>();
  private state: "open" | "sealed" | "disposed" = "open";

  constructor(private readonly options: GenerationOptions) {
    this.manifest = options.manifest;
    this.pluginId = options.manifest.id;
    this.generationId = options.generationId;
  }

  get disposed(): boolean {
    return this.state === "disposed";
  }

  get sealed(): boolean {
    return this.state === "sealed";
  }

  /**
   * Lets a caller test a token that it already has, without the generation handing out its own.
   * Symbols are equal only to themselves, so an equal description isn't enough.
   */
  owns(token: symbol): boolean {
    return token === this.options.token;
  }

  registerView(registration: ContributionRegistrations["views"]): Disposable {
    return this.register("views", registration);
  }

  /**
   * The function comes as an argument of its own, since a command's registration holds only what
   * can be compared with the manifest. register() puts it into the record.
   */
  registerCommand(registration: ContributionRegistrations["commands"], run: CommandRecord["run"]): Disposable {
    return this.register("commands", registration, run);
  }

  registerNavigationItem(registration: ContributionRegistrations["navigationItems"]): Disposable {
    return this.register("navigationItems", registration);
  }

  registerSearchPresentation(registration: ContributionRegistrations["searchPresentations"]): Disposable {
    return this.register("searchPresentations", registration);
  }

  registerMarkdownBlock(registration: ContributionRegistrations["markdownBlocks"]): Disposable {
    return this.register("markdownBlocks", registration);
  }

  registerEditorExtension(registration: Parameters<ContributionGeneration["registerEditorExtension"]>[0]): Disposable {
    return this.register("editorExtensions", registration);
  }

  registerNoteAction(registration: Parameters<ContributionGeneration["registerNoteAction"]>[0]): Disposable {
    return this.register("noteActions", registration);
  }

  registerFileViewer(registration: Parameters<ContributionGeneration["registerFileViewer"]>[0]): Disposable {
    return this.register("fileViewers", registration);
  }

  /** An entry of the sidebar has nothing that its declaration doesn't say, so no plug-in need register it. */
  registerDeclaredNavigationItems(): void {
    for (const item of this.manifest.contributes.navigationItems ?? []) {
      // An item that the plug-in registered itself stays, as a second registration would throw.
      // This has to run before seal(), which counts an item without a record as missing.
      if (!this.byLocalId.has(item.id)) this.registerNavigationItem(item);
    }
  }

  /**
   * The order of the tests decides which error a plug-in sees: first the rules of its kind, then
   * the state of the generation, then the declaration, and last duplicates. Nothing is stored
   * until all have passed.
   */
  private register(kind: RegistryKind, value: unknown, run?: unknown): Disposable {
    const registration = typeof value === "object" && value !== null ? (value as Registration) : undefined;
    const rules = RULES[kind];
    rules.check(registration, this.manifest, run);
    if (this.disposed || this.options.scopeDisposed?.()) {
      throw new PluginContributionError("scope.disposed", "A disposed plugin scope cannot register contributions.");
    }
    if (this.sealed) {
      throw new PluginContributionError("generation.sealed", "A committed contribution generation cannot be changed.");
    }
    // Kinds whose check accepts everything, such as navigation items, get here with null or a
    // string, which is undefined by now. Arrays are objects too, so they need a test of their own.
    if (!registration || Array.isArray(registration)) {
      throw new PluginContributionError("contribution.invalid", `Expected a declared ${kind} contribution.`);
    }
    const id = registration["id"];
    const declaration = this.declarations(kind).find((item) => item.id === id);
    if (!declaration) {
      const message = `The ${kind} contribution "${String(id)}" is not declared by this plugin.`;
      throw new PluginContributionError("contribution.undeclared", message);
    }
    // Compares as JSON text. pick() sets the order of the outer fields and drops undefined ones,
    // so `icon: undefined` equals no icon, while null doesn't. Inside nested values the order of
    // keys counts: {"a":1,"b":2} differs from {"b":2,"a":1}.
    const textOf = (side: Registration) => JSON.stringify(pick(side, rules.compared));
    if (textOf(registration) !== textOf(declaration)) {
      const message = `Registered ${kind} contribution "${declaration.id}" does not match its manifest declaration.`;
      throw new PluginContributionError("contribution.declaration-mismatch", message);
    }
    if (this.byLocalId.has(declaration.id)) {
      const message = `Contribution ID "${declaration.id}" is already registered in this plugin generation.`;
      throw new PluginContributionError("contribution.duplicate-local-id", message);
    }
    // Only the names listed in `added` are taken over, so a plug-in can't replace the record's ID
    // or owner with fields of its own. `hostRendered` counts only if it is exactly true; "yes" or
    // 1 gives false.
    const record = this.createRecord(kind, declaration, {
      ...pick(registration, rules.added),
      ...(kind === "commands" && { run }),
      ...(kind === "markdownBlocks" && { hostRendered: registration["hostRendered"] === true }),
    });
    this.options.owner.assertGlobalIdAvailable(record.globalId, this.pluginId);
    this.byLocalId.set(record.localId, record);
    // Disposing twice does nothing the second time. If the same ID has been registered again
    // since, the old handle leaves the new record alone, because removeRecord() compares the
    // records themselves.
    return Object.freeze({ dispose: () => this.removeRecord(record) });
  }

  /**
   * Puts the plug-in's ID before local ones: for plug-in "hello", item "main" with view "list"
   * gets the ID "hello:main" and the view "hello:list", and keeps "list" as `localViewId`. The
   * freeze is shallow, and the cast hides a missing field from the compiler, so changes to the
   * record types have to be followed here and in RULES.
   */
  private createRecord(kind: RegistryKind, declaration: Declaration, added: Registration): ContributionRecord {
    const globalId = `${this.pluginId}:${declaration.id}`;
    const { view, icon } = declaration;
    return Object.freeze({
      kind,
      id: globalId,
      globalId,
      localId: declaration.id,
      pluginId: this.pluginId,
      generationId: this.generationId,
      title: declaration.title,
      ...(icon !== undefined && { icon }),
      ...(view !== undefined && { view: `${this.pluginId}:${view}`, localViewId: view }),
      // The declaration says the same as the registration, and nobody can change it.
      ...pick(declaration, RULES[kind].declared ?? []),
      ...(RULES[kind].declared && { approvedPermissions: this.manifest.permissions }),
      ...added,
    }) as unknown as ContributionRecord;
  }

  private declarations(kind: RegistryKind): readonly Declaration[] {
    return (this.manifest.contributes[kind] ?? []) as unknown as readonly Declaration[];
  }

  /** Takes back one contribution, also after the commit. Gives whether there was one. */
  remove(kind: RegistryKind, globalId: string): boolean {
    // The type of `kind` binds only typed callers. Without this test, an unknown kind would find
    // no records and look like a contribution that is already gone.
    if (!REGISTRY_KINDS.includes(kind)) {
      throw new PluginContributionError("contribution.invalid-kind", "Unknown contribution registry.");
    }
    const record = this.records(kind).find((item) => item.globalId === globalId);
    if (record) return this.removeRecord(record);
    // Tells two misses apart: a contribution of another plug-in throws, whereas one that doesn't
    // exist, or belongs to another generation of this plug-in, gives false.
    const other = this.options.owner.get(kind, globalId);
    if (other && other.pluginId !== this.pluginId) {
      const message = "A plugin cannot remove another plugin's contribution.";
      throw new PluginContributionError("contribution.cross-plugin-removal", message);
    }
    return false;
  }

  private removeRecord(record: ContributionRecord): boolean {
    // Compares the record, not just its ID, so a handle acts only on what it was made for. After
    // dispose() the map is empty, and old handles end here.
    if (this.byLocalId.get(record.localId) !== record) return false;
    // Goes before the call to the owner: if that leads back here, the record is already gone and
    // isn't removed twice.
    this.byLocalId.delete(record.localId);
    this.options.owner.removeOwnedRecord(record, this.options.token);
    return true;
  }

  /**
   * Names all that is missing in one error, such as "views:main, commands:open", in the order of
   * REGISTRY_KINDS. Gives true or throws, never false.
   */
  validateComplete(): true {
    const missing = REGISTRY_KINDS.flatMap((kind) =>
      this.declarations(kind).flatMap(({ id }) => (this.byLocalId.has(id) ? [] : [`${kind}:${id}`])),
    );
    if (missing.length === 0) return true;
    const message = `Activation did not register every declared contribution: ${missing.join(", ")}.`;
    throw new PluginContributionError("contribution.incomplete", message);
  }

  /**
   * A fresh frozen list in the order of registration. It is a snapshot: later removals don't
   * change a list that a caller already holds.
   */
  records<Kind extends RegistryKind>(kind: Kind): readonly ContributionRecords[Kind][] {
    const found = [...this.byLocalId.values()].filter((record) => record.kind === kind);
    return Object.freeze(found) as unknown as readonly ContributionRecords[Kind][];
  }

  seal(): void {
    // If this throws, the state stays open, so the missing contributions can still be registered
    // and the seal tried again.
    this.validateComplete();
    this.state = "sealed";
  }

  dispose(): void {
    if (this.disposed) return;
    // Set before the owner is called, so that a call back into dispose() ends at once. The map is
    // cleared last, and records() still answers while the owner removes the generation.
    this.state = "disposed";
    this.options.owner.removeGeneration(this, this.options.token);
    this.byLocalId.clear();
  }
}

/**
 * Gives the fields in the order of `names`, whatever their order in the source, which the
 * comparison as text depends on. Inherited members count too, so a `create` method on a class is
 * found.
 */
function pick(source: Registration, names: readonly string[]): Registration {
  return Object.fromEntries(names.flatMap((name) => (source[name] === undefined ? [] : [[name, source[name]]])));
}

/**
 * The return type `never` tells the compiler that nothing after a call runs. A version that
 * returned would let bad registrations through the checks below.
 */
function refuse(code: string, message: string): never {
  throw new PluginContributionError(code, message);
}

function isFunction(value: unknown): boolean {
  return typeof value === "function";
}

/**
 * Takes any value as the list, since a plug-in may have sent it; what isn't an array holds
 * nothing. All the permissions are needed: ["ui.file.viewer"] alone doesn't do for a file viewer.
 */
function holds(list: unknown, ...permissions: readonly PluginPermission[]): boolean {
  return Array.isArray(list) && permissions.every((permission) => list.includes(permission));
}

/**
 * Has to cover what search presentations list under `compared` and `added`. A field added there
 * but not here would be refused as unknown.
 */
const PRESENTATION_MEMBERS = ["id", "title", "icon", "options", "create"];
const TITLED = ["id", "title", "icon"];

/**
 * The type demands an entry for each kind, so a new kind doesn't compile until its rules are here.
 */
const RULES: Readonly<Record<RegistryKind, KindRules>> = {
  views: {
    compared: TITLED,
    added: ["create"],
    check(registration) {
      if (isFunction(registration?.["create"])) return;
      refuse("contribution.invalid-view", "A view registration must provide a create function.");
    },
  },
  commands: {
    compared: TITLED,
    added: [],
    check(_registration, _manifest, run) {
      if (isFunction(run)) return;
      refuse("contribution.invalid-command", "A command registration must provide a run function.");
    },
  },
  navigationItems: { compared: [...TITLED, "view"], added: [], check: () => undefined },
  searchPresentations: {
    compared: TITLED,
    added: ["options", "create"],
    check(registration) {
      const options = registration?.["options"];
      if (!isPlainObject(options) || !isFunction(registration?.["create"])) {
        const message = "A search presentation registration requires an options schema and create function.";
        refuse("contribution.invalid-search-presentation", message);
      }
      // Here a field such as "subtitle" is an error, while other kinds just leave unknown fields
      // out of the record. The registration can't be undefined any more, as the test above has
      // thrown then.
      if (Object.keys(registration!).some((name) => !PRESENTATION_MEMBERS.includes(name))) {
        refuse("presentation.invalid-registration", "The presentation registration contains unknown fields.");
      }
      validatePresentationOptionsSchema(options);
    },
  },
  markdownBlocks: {
    compared: ["id", "title", "runtime", "rendererMode", "configSchema", "permissions"],
    declared: ["runtime", "rendererMode", "configSchema", "permissions"],
    added: ["render"],
    // The runtime comes from the manifest, so the registration can't choose its own. The mode
    // follows from it by table, and both have to match before the comparison with the declaration
    // even begins.
    check(registration, { runtime }) {
      if (runtime === "sandboxed-page") {
        const message = "Sandboxed-page Markdown block renderers are unsupported in Plugin API v1.";
        refuse("markdown-block.sandboxed-page-unsupported", message);
      }
      const mode = RENDERER_MODES[runtime];
      const isBlock =
        registration?.["rendererMode"] === mode &&
        registration["runtime"] === runtime &&
        isFunction(registration["render"]);
      if (isBlock) return;
      const message = `A ${mode} Markdown block registration requires matching metadata and a render function.`;
      refuse("contribution.invalid-markdown-block", message);
    },
  },
  editorExtensions: {
    compared: ["id", "title", "hostApiVersion", "appliesTo", "priority", "configSchema"],
    declared: ["hostApiVersion", "appliesTo", "priority", "configSchema"],
    added: ["scopeId", "create"],
    // Runtime and permission are judged from the manifest before the registration is looked at. A
    // plug-in that isn't native gets the first error even if it also lacks the permission.
    check(registration, { runtime, permissions }) {
      if (runtime !== "native") {
        const message = "CodeMirror editor extensions are available only to native/full-trust plugins.";
        refuse("editor-extension.native-only", message);
      }
      if (!holds(permissions, "ui.editor.extension")) {
        const message = "Editor-extension registration requires ui.editor.extension approval.";
        refuse("editor-extension.permission-denied", message);
      }
      if (isFunction(registration?.["create"])) return;
      const message = "An editor-extension registration requires a documented synchronous factory.";
      refuse("contribution.invalid-editor-extension", message);
    },
  },
  noteActions: {
    compared: [...TITLED, "runtime", "permissions", "surfaces", "appliesTo"],
    declared: ["runtime", "permissions", "surfaces", "appliesTo"],
    added: ["scopeSignal", "run"],
    check(registration, { runtime, permissions }) {
      if (!holds(permissions, "ui.note.action")) {
        const message = "Note-action registration requires ui.note.action approval.";
        refuse("note-action.permission-denied", message);
      }
      // The permission has to stand in the registration as well as in the manifest. Holding it for
      // the plug-in as a whole doesn't cover an action that fails to name it.
      const isAction =
        holds(registration?.["permissions"], "ui.note.action") &&
        registration?.["runtime"] === runtime &&
        isFunction(registration["run"]);
      if (isAction) return;
      const message = "A note-action registration requires matching runtime metadata and a run function.";
      refuse("contribution.invalid-note-action", message);
    },
  },
  fileViewers: {
    compared: [
      ...[...TITLED, "runtime", "rendererMode", "permissions"],
      ...["extensions", "mediaTypes", "maxBytes", "content"],
    ],
    declared: ["runtime", "rendererMode", "permissions", "extensions", "mediaTypes", "maxBytes", "content"],
    added: ["scopeSignal", "mount"],
    check(registration, { runtime, permissions }) {
      if (!holds(permissions, "ui.file.viewer", "assets.read")) {
        const message = "File-viewer registration requires ui.file.viewer and assets.read approval.";
        refuse("file-viewer.permission-denied", message);
      }
      const mode = RENDERER_MODES[runtime];
      // Asks for both permissions a second time, now of the viewer itself. With "assets.read" only
      // in the manifest, the viewer is refused.
      const isViewer =
        holds(registration?.["permissions"], "ui.file.viewer", "assets.read") &&
        registration?.["runtime"] === runtime &&
        registration["rendererMode"] === mode &&
        isFunction(registration["mount"]);
      if (isViewer) return;
      const message = `A ${mode} file-viewer registration requires matching metadata and a mount function.`;
      refuse("contribution.invalid-file-viewer", message);
    },
  },
};
