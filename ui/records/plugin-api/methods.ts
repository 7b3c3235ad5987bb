/*
 * Describes each method as a frozen row of data, and gives the functions that look rows up. A row
 * states only what differs from DEFAULTS; method() fills in the rest while the module loads, so
 * the shared lists and parameters have to stand above the table. The type of names is derived from
 * the table's keys, and the literal types of the rows survive for other types to build on. A name
 * from outside goes through isPluginMethodName first; after that, methodOf and isStreamMethod can
 * read its row without a check.
 */
import type { PluginPermission } from "./constants";
import { PLUGIN_LIMITS } from "./limits";
import * as values from "./method-values";
import {
  anyText,
  bytes,
  dictionary,
  flag,
  json,
  list,
  nothing,
  nullable,
  oneOf,
  optional,
  record,
  type Shape,
  text,
} from "./shapes";

/** Who calls: native code, the one page or script that runs for the whole plug-in, or one that draws a view. */
export const PLUGIN_CALLERS = Object.freeze([
  "native",
  "page-controller",
  "page-view",
  "live-controller",
  "live-view",
] as const);
/**
 * Derived from the list, so the two can't drift apart. A caller added there also enters GUESTS and
 * the default callers, which opens every row that names no callers to it. CONTROLLERS and VIEWS
 * are written out by hand and need their own change.
 */
export type PluginCaller = (typeof PLUGIN_CALLERS)[number];

/**
 * Also the callers of the two registration rows. The rows that report on a command or a job, or
 * keep a job's checkpoint, spell out their callers instead, because they leave "native" out.
 */
const CONTROLLERS: readonly PluginCaller[] = ["native", "page-controller", "live-controller"];

/** Whether the caller runs for its whole plug-in. Others draw one view, and share what it has. */
export function isPluginController(caller: PluginCaller): boolean {
  // "native" and "live-controller" give true, "page-view" gives false. A new caller counts as one
  // that draws a view until it is added to CONTROLLERS.
  return CONTROLLERS.includes(caller);
}

/**
 * - `call`: answers once.
 * - `subscription`: tells a listener of every change until it is let go.
 * - `store`: a result that stays current, and gives more of itself on demand.
 * - `registration`: takes what the host runs later.
 * - `component`: draws a part of the application into an element.
 *
 * Over a port, all but calls and components are streams.
 */
export type PluginMethodKind = "call" | "subscription" | "store" | "registration" | "component";

/** What a manifest declares and a method may name only then. */
export type DeclaredResource =
  "views" | "commands" | "settings" | "secrets" | "settingSections" | "networkConnections" | "jobs";

/**
 * The name does double duty: it is the key in a message, and the first part of the paths in a
 * row's declared. The parameter "request" with the path "request.connection" shows how they meet.
 * Those paths are plain strings to the compiler, so whoever renames a parameter must change them
 * by hand. Optional parameters stand last in the rows.
 */
type Parameter = readonly [name: string, shape: Shape<unknown>];

/**
 * The wide form of a row, in which methodOf hands it out. A field added here must also get a value
 * in DEFAULTS, or the satisfies clause there fails to compile; only help is exempt.
 */
interface Method {
  /**
   * Decides through isStreamMethod whether the row is a stream. For one, result describes what it
   * says again and again, and timeoutMs covers only its opening.
   */
  readonly kind: PluginMethodKind;
  /** Without it, the method doesn't exist for a plug-in. */
  readonly permission: PluginPermission | null;
  /**
   * Left out, it means all of PLUGIN_CALLERS, so a narrower row has to say so.
   * "packageAssets.getUrl" names "native" alone, and "components.markdown.mount" adds "live-view"
   * to it.
   */
  readonly callers: readonly PluginCaller[];
  /** In the order of the arguments; by name where they travel in a message. */
  readonly params: readonly Parameter[];
  /** What a call answers, and what a stream says first and then again. */
  readonly result: Shape<unknown>;
  /** Whether it may run before an update or a draft has been taken over. */
  readonly preview: boolean;
  /** Whether it opens something on the screen, which no plug-in does while it starts. */
  readonly opensUi: boolean;
  /** Null where a person or a job answers. For streams, the time until they are open. */
  readonly timeoutMs: number | null;
  /** Arguments that must name something in the manifest, by their path. */
  readonly declared: Readonly<Record<string, DeclaredResource>>;
  /** How many bytes may travel beside the message, in a request and in an answer. */
  readonly bytes: { readonly request: number; readonly result: number };
  /** How many of these streams a plug-in may have open. */
  readonly maxOpen: number | null;
  /** What the packages of the kit, and the interpreter of scripts, call for a plug-in that registers something. */
  readonly isPlumbing: boolean;
  /**
   * The one field without a default, so that no row can be written without it.
   */
  readonly help: string;
}

/**
 * The longest time of a request goes into the row of "network.request", with CALL_TIMEOUT_MS on
 * top. If the limit is 60,000, the row waits 90,000 milliseconds. With the default of 30,000
 * alone, a request that asked for a minute would be cut off halfway.
 */
const { networkRequestBodyBytes, networkDecodedResponseBytes, networkTimeoutMaxMilliseconds } = PLUGIN_LIMITS;
/**
 * Holds for each row that gives no timeoutMs, streams and components included. Dialogs, pickers
 * and "jobs.run" set null, which replaces this value in the spread as a number would, and so wait
 * without an end.
 */
const CALL_TIMEOUT_MS = 30_000;
/**
 * Used where the call concerns the very view that makes it. "workspace.setViewTitle" and
 * "workspace.pushViewState" take no id of a view, so a caller that draws none would leave open
 * which one is meant.
 */
const VIEWS: readonly PluginCaller[] = ["page-view", "live-view"];
/**
 * Gives "page-controller", "page-view", "live-controller" and "live-view", in the order of the
 * list. It is computed once, when the module loads. The rows for the plug-in's context and
 * lifecycle use it to leave native code out.
 */
const GUESTS: readonly PluginCaller[] = PLUGIN_CALLERS.filter((caller) => caller !== "native");

/**
 * The defaults lean to the strict side where forgetting would matter: without preview: true, a
 * method has to wait until an update is taken over. A permission of null is the exception, as it
 * asks for none, so a row that needs one must name it. The list and the objects in here are shared
 * by every row that doesn't replace them, so none of them may be changed in place. "as const"
 * keeps the literal types, and "satisfies" checks them against Method without widening them.
 */
const DEFAULTS = {
  kind: "call",
  permission: null,
  callers: PLUGIN_CALLERS,
  params: [],
  result: nothing,
  preview: false,
  opensUi: false,
  timeoutMs: CALL_TIMEOUT_MS,
  declared: {},
  bytes: { request: 0, result: 0 },
  maxOpen: null,
  isPlumbing: false,
} as const satisfies Omit<Method, "help">;

/**
 * All fields may be left out but help. A field that holds an object is given whole or not at all:
 * "assets.readBytes" repeats request: 0, because its bytes replace the default object and are not
 * merged with it.
 */
type Row = Partial<Method> & Pick<Method, "help">;
/**
 * Takes the row's own keys out of the defaults before joining the two. A plain intersection would
 * give the kind of "metadata.subscribe" the type "call" & "subscription", which is never.
 */
type Complete<R> = Omit<typeof DEFAULTS, keyof R> & R;

/**
 * The const type parameter infers literals and tuples from each row, which therefore needs no "as
 * const" of its own. This works for lists because those in Method are readonly; with mutable ones,
 * the inference would fall back to the wide type.
 */
function method<const R extends Row>(row: R): Complete<R> {
  // The row is spread last, so that it wins. "notes.create" gives its permission, params, result
  // and help, and gets kind "call", preview false and a timeoutMs of 30,000 from the defaults. A
  // key set to undefined would also win and wipe out its default, so leave such a key out. The
  // freeze is shallow: it holds the fields of the row, but not the lists and objects behind them.
  return Object.freeze({ ...DEFAULTS, ...row }) as Complete<R>;
}

/**
 * These parameters stand outside a call of method(), so its const inference doesn't reach them.
 * Without "as const", each would be an array of mixed values and no pair that fits Parameter. "id"
 * is also the key in a message and the path that a fault names, so another name here changes the
 * messages of all rows that share it.
 */
const noteId = ["id", values.identity] as const;
/**
 * Shared by the rows for settings and for secrets. The shape is the same for both; which of the
 * two a key must name in the manifest is said by declared in each row. A key can thus have the
 * right shape and still be refused as undeclared.
 */
const key = ["key", values.settingKey] as const;
/**
 * Comes before the key in the storage rows, so the order of arguments is area, key and then the
 * value. Any other string fails the shape.
 */
const area = ["area", oneOf("synced", "local")] as const;
/**
 * Travels as "key" like the one above, but the storage rows declare nothing for it: a plug-in
 * picks these keys itself, without naming them in the manifest. No row uses both, so the names
 * don't clash.
 */
const storageKey = ["key", anyText] as const;
/**
 * The first argument of the calls that follow a command or job which the host has started. A
 * registration only brings invocations in; the outcome goes back in a separate call, and this id
 * tells which run it belongs to.
 */
const invocation = ["invocationId", anyText] as const;
/** What went wrong, in the plug-in's own words: nobody but its author reads them. */
const problem = ["problem", optional(text(4000))] as const;

/**
 * Every method that a plug-in can call. What isn't here doesn't exist: the native interface, the gate, the client in
 * frames and workers, the types for authors and their help are all made from this table.
 */
export const PLUGIN_METHODS = Object.freeze({
  "context.get": method({
    callers: GUESTS,
    result: values.sessionContext,
    preview: true,
    help: "Tells the plug-in's own name, role, permissions and features.",
  }),
  "lifecycle.getState": method({
    isPlumbing: true,
    callers: GUESTS,
    result: values.lifecycleState,
    preview: true,
    help: "Tells whether the plug-in is being stopped.",
  }),
  "lifecycle.subscribe": method({
    isPlumbing: true,
    kind: "subscription",
    callers: GUESTS,
    result: values.lifecycleEvent,
    preview: true,
    help: "Tells when the plug-in starts and stops.",
  }),

  "commands.register": method({
    kind: "registration",
    callers: CONTROLLERS,
    params: [["declaration", record({ id: values.localId, title: anyText, icon: optional(anyText) })]],
    result: values.commandInvocation,
    preview: true,
    declared: { "declaration.id": "commands" },
    maxOpen: PLUGIN_LIMITS.contributionItemsPerKind,
    help: "Offers a command of the manifest.",
  }),
  "commands.complete": method({
    isPlumbing: true,
    callers: ["page-controller", "live-controller"],
    params: [invocation, ["ok", flag], problem],
    help: "Tells that a command has ended, and whether it worked.",
  }),

  "workspace.getTheme": method({
    result: values.theme,
    preview: true,
    help: "Tells whether the application is light or dark, and how strong its contrast is.",
  }),
  "workspace.onThemeChange": method({
    kind: "subscription",
    result: values.theme,
    preview: true,
    help: "Tells when the application's look changes.",
  }),
  "workspace.openNote": method({
    permission: "workspace.navigate",
    params: [noteId, ["options", optional(values.navigationOptions)]],
    opensUi: true,
    help: "Opens a note.",
  }),
  "workspace.openAsset": method({
    permission: "workspace.navigate",
    params: [
      ["path", values.vaultPath],
      ["options", optional(values.navigationOptions)],
    ],
    opensUi: true,
    help: "Opens a file.",
  }),
  "workspace.openView": method({
    permission: "workspace.navigate",
    params: [
      ["viewId", anyText],
      ["state", optional(json)],
    ],
    opensUi: true,
    declared: { viewId: "views" },
    help: "Opens one of the plug-in's own views, with the state from which it begins.",
  }),
  "workspace.setViewTitle": method({
    callers: VIEWS,
    params: [["title", anyText]],
    preview: true,
    help: "Gives the view that calls a title.",
  }),
  "workspace.pushViewState": method({
    callers: VIEWS,
    params: [["state", json]],
    preview: true,
    help: "Keeps the state in which the view that calls comes back.",
  }),

  "notes.get": method({
    permission: "notes.read",
    params: [noteId],
    result: nullable(values.note),
    preview: true,
    help: "Reads a note. A private note is as good as none.",
  }),
  "notes.create": method({
    permission: "notes.write",
    params: [["input", values.noteInput]],
    result: values.note,
    help: "Creates a note.",
  }),
  "notes.applyTextEdits": method({
    permission: "notes.write",
    params: [noteId, ["mutation", values.textMutation]],
    result: values.textEditResult,
    help: "Changes places in a note's text, unless it changed since it was read.",
  }),
  "notes.updateProperties": method({
    permission: "notes.properties.write",
    params: [noteId, ["mutation", values.propertyMutation]],
    result: values.propertyMutationResult,
    help: "Sets or removes properties of a note.",
  }),
  "notes.updatePropertiesBatch": method({
    permission: "notes.properties.write",
    params: [
      ["operations", values.propertyBatch],
      ["options", values.propertyBatchOptions],
    ],
    result: list(values.propertyMutationResult),
    help: "Sets or removes properties of up to 100 notes, and answers for each.",
  }),
  "notes.addTag": method({
    permission: "notes.properties.write",
    params: [noteId, ["tag", anyText]],
    result: values.propertyMutationResult,
    help: "Gives a note a tag.",
  }),
  "notes.removeTag": method({
    permission: "notes.properties.write",
    params: [noteId, ["tag", anyText]],
    result: values.propertyMutationResult,
    help: "Takes a tag from a note.",
  }),
  "notes.rename": method({
    permission: "notes.write",
    params: [noteId, ["title", anyText]],
    result: values.propertyMutationResult,
    help: "Gives a note another title. Links to it follow.",
  }),
  "notes.move": method({
    permission: "notes.write",
    params: [noteId, ["folder", anyText]],
    result: values.propertyMutationResult,
    help: "Moves a note to another folder. Links to it follow.",
  }),
  "notes.trash": method({
    permission: "notes.trash",
    params: [noteId],
    result: values.propertyMutationResult,
    help: "Moves a note to the trash.",
  }),

  "metadata.get": method({
    permission: "metadata.read",
    params: [noteId],
    result: nullable(values.noteProperties),
    preview: true,
    help: "Reads the properties of a note without its text.",
  }),
  "metadata.resolveTitle": method({
    permission: "metadata.read",
    params: [["title", anyText]],
    result: list(values.noteProperties),
    preview: true,
    help: "Finds the notes with a title.",
  }),
  "metadata.getBacklinks": method({
    permission: "metadata.read",
    params: [noteId, ["options", optional(values.pageOptions)]],
    result: values.backlinkPage,
    preview: true,
    help: "Lists the notes that link to a note.",
  }),
  "metadata.getBlockBacklinks": method({
    permission: "metadata.read",
    params: [noteId, ["blockId", anyText], ["options", optional(values.pageOptions)]],
    result: values.backlinkPage,
    preview: true,
    help: "Lists the notes that link to a block of a note.",
  }),
  "metadata.findByPropertyValues": method({
    permission: "metadata.read",
    params: [["request", values.propertyLookup]],
    result: values.propertyLookupPage,
    preview: true,
    help: "Finds the notes that have one of many values in a property.",
  }),
  "metadata.subscribe": method({
    kind: "subscription",
    permission: "metadata.read",
    result: list(anyText),
    preview: true,
    maxOpen: PLUGIN_LIMITS.metadataSubscriptionsPerPluginScope,
    help: "Tells the ids of notes that changed.",
  }),

  "search.query": method({
    permission: "search.query",
    params: [
      ["query", anyText],
      ["options", optional(values.searchPageOptions)],
    ],
    result: values.searchPage,
    preview: true,
    help: "Searches the vault, page by page.",
  }),
  "search.observe": method({
    kind: "store",
    permission: "search.query",
    params: [["request", values.searchObservation]],
    result: values.searchPage,
    preview: true,
    maxOpen: PLUGIN_LIMITS.searchControllersPerPluginScope,
    help: "Searches the vault and keeps the result current, but for properties that the plug-in itself changes.",
  }),

  "assets.list": method({
    permission: "assets.read",
    params: [["options", optional(values.assetPageOptions)]],
    result: values.assetPage,
    preview: true,
    help: "Lists the files that are no notes, page by page.",
  }),
  "assets.readText": method({
    permission: "assets.read",
    params: [
      ["path", values.vaultPath],
      ["options", values.assetReadOptions],
    ],
    result: anyText,
    preview: true,
    help: "Reads a file of text.",
  }),
  "assets.readBytes": method({
    permission: "assets.read",
    params: [
      ["path", values.vaultPath],
      ["options", values.assetReadOptions],
    ],
    result: bytes,
    preview: true,
    bytes: { request: 0, result: PLUGIN_LIMITS.assetReadMaxBytes },
    help: "Reads a file.",
  }),
  "assets.watch": method({
    kind: "subscription",
    permission: "assets.read",
    params: [["path", values.vaultPath]],
    result: nullable(values.asset),
    preview: true,
    maxOpen: PLUGIN_LIMITS.assetWatchesPerPluginScope,
    help: "Tells when a file changes, and when it goes.",
  }),
  "packageAssets.getUrl": method({
    callers: ["native"],
    params: [["path", anyText]],
    result: anyText,
    help: "Gives the address of a file that the manifest names among its assets.",
  }),

  "settings.get": method({
    params: [key],
    result: nullable(json),
    preview: true,
    declared: { key: "settings" },
    help: "Reads a setting, or its default.",
  }),
  "settings.set": method({
    params: [key, ["value", json]],
    declared: { key: "settings" },
    help: "Changes a setting.",
  }),
  "settings.delete": method({
    params: [key],
    declared: { key: "settings" },
    help: "Brings back the default of a setting.",
  }),
  "settings.open": method({
    params: [["sectionId", optional(values.localId)]],
    opensUi: true,
    declared: { sectionId: "settingSections" },
    help: "Opens the plug-in's settings.",
  }),
  "settings.subscribe": method({
    kind: "subscription",
    result: list(anyText),
    preview: true,
    help: "Tells the keys of settings that changed.",
  }),

  "storage.get": method({
    params: [area, storageKey],
    result: nullable(json),
    preview: true,
    help: "Reads what the plug-in keeps, on this device or on all.",
  }),
  "storage.set": method({
    params: [area, storageKey, ["value", json]],
    help: "Keeps a value, on this device or on all.",
  }),
  "storage.delete": method({
    params: [area, storageKey],
    help: "Removes what the plug-in kept.",
  }),

  "secrets.has": method({
    permission: "secrets.use",
    params: [key],
    result: flag,
    preview: true,
    declared: { key: "secrets" },
    help: "Tells whether a secret is set. No plug-in reads one.",
  }),
  "secrets.getStorageState": method({
    permission: "secrets.use",
    result: values.secretStorageState,
    preview: true,
    help: "Tells where secrets are kept.",
  }),
  "secrets.subscribe": method({
    kind: "subscription",
    permission: "secrets.use",
    help: "Tells when a secret was set or removed.",
  }),

  "network.request": method({
    permission: "network.request",
    params: [["request", values.networkRequest]],
    result: values.networkResponse,
    // The request has a limit of its own, which speaks first.
    timeoutMs: networkTimeoutMaxMilliseconds + CALL_TIMEOUT_MS,
    declared: {
      "request.connection": "networkConnections",
      "request.credential.secret": "secrets",
      "request.credential.usernameSetting": "settings",
    },
    bytes: { request: networkRequestBodyBytes, result: networkDecodedResponseBytes },
    help: "Asks an address that the manifest names and a person approved.",
  }),

  "jobs.register": method({
    kind: "registration",
    permission: "jobs.schedule",
    callers: CONTROLLERS,
    params: [
      [
        "declaration",
        record({
          id: values.localId,
          title: anyText,
          triggers: list(dictionary(json)),
          concurrency: oneOf("skip-if-running"),
        }),
      ],
    ],
    result: values.jobInvocation,
    preview: true,
    declared: { "declaration.id": "jobs" },
    maxOpen: PLUGIN_LIMITS.jobs,
    help: "Gives a job of the manifest its work.",
  }),
  "jobs.complete": method({
    isPlumbing: true,
    permission: "jobs.schedule",
    callers: ["page-controller", "live-controller"],
    params: [invocation, ["ok", flag], problem],
    help: "Tells that a job has ended, and whether it worked.",
  }),
  "jobs.checkpointGet": method({
    isPlumbing: true,
    permission: "jobs.schedule",
    callers: ["page-controller", "live-controller"],
    params: [invocation],
    result: nullable(json),
    help: "Reads what a job kept when it ran last, on whatever device.",
  }),
  "jobs.checkpointSet": method({
    isPlumbing: true,
    permission: "jobs.schedule",
    callers: ["page-controller", "live-controller"],
    params: [invocation, ["value", json]],
    help: "Keeps a value for the next run of a job.",
  }),
  "jobs.checkpointDelete": method({
    isPlumbing: true,
    permission: "jobs.schedule",
    callers: ["page-controller", "live-controller"],
    params: [invocation],
    help: "Removes what a job kept.",
  }),
  "jobs.run": method({
    permission: "jobs.schedule",
    params: [["id", values.localId]],
    result: nullable(values.jobRun),
    timeoutMs: null,
    declared: { id: "jobs" },
    help: "Runs a job now, and answers when it has ended.",
  }),
  "jobs.getStatus": method({
    permission: "jobs.schedule",
    params: [["id", values.localId]],
    result: values.jobStatus,
    preview: true,
    declared: { id: "jobs" },
    help: "Tells how a job is doing.",
  }),
  "jobs.listStatuses": method({
    permission: "jobs.schedule",
    result: list(values.jobStatus),
    preview: true,
    help: "Tells how all jobs of the plug-in are doing.",
  }),
  "jobs.subscribe": method({
    kind: "subscription",
    permission: "jobs.schedule",
    result: list(values.jobStatus),
    preview: true,
    help: "Tells how all jobs are doing, now and whenever that changes.",
  }),

  "dialogs.message": method({
    params: [["options", values.messageOptions]],
    opensUi: true,
    timeoutMs: null,
    help: "Shows a message.",
  }),
  "dialogs.confirm": method({
    params: [["options", values.confirmOptions]],
    result: flag,
    opensUi: true,
    timeoutMs: null,
    help: "Asks for a yes or no.",
  }),
  "dialogs.prompt": method({
    params: [["options", values.promptOptions]],
    result: nullable(anyText),
    opensUi: true,
    timeoutMs: null,
    help: "Asks for a line of text.",
  }),
  "pickers.note": method({
    permission: "notes.read",
    params: [["options", optional(values.pickerOptions)]],
    result: nullable(anyText),
    opensUi: true,
    timeoutMs: null,
    help: "Lets a person choose a note, and tells its id.",
  }),
  "pickers.folder": method({
    permission: "metadata.read",
    params: [["options", optional(values.pickerOptions)]],
    result: nullable(anyText),
    opensUi: true,
    timeoutMs: null,
    help: "Lets a person choose a folder, and tells its path.",
  }),
  "pickers.asset": method({
    permission: "assets.read",
    params: [["options", optional(values.assetPickerOptions)]],
    result: nullable(anyText),
    opensUi: true,
    timeoutMs: null,
    help: "Lets a person choose a file, and tells its path.",
  }),

  "components.searchView.mount": method({
    kind: "component",
    permission: "search.query",
    callers: ["native", "live-view"],
    opensUi: true,
    help: "Draws a search with its results.",
  }),
  "components.noteEditor.mount": method({
    kind: "component",
    permission: "ui.editor.embed",
    callers: ["native"],
    opensUi: true,
    help: "Draws the editor of a note.",
  }),
  "components.markdown.mount": method({
    kind: "component",
    permission: "ui.markdown.render",
    callers: ["native", "live-view"],
    opensUi: true,
    help: "Draws Markdown as the application does.",
  }),
});

/**
 * The exact names, as literals. This holds only while the table has no wide annotation: declared
 * as a Record<string, Method>, it would make every string a valid name.
 */
export type PluginMethodName = keyof typeof PLUGIN_METHODS;

/**
 * The gate for names that come as plain data, such as from a message. Call it before methodOf or
 * isStreamMethod, which rely on the type alone.
 */
export function isPluginMethodName(value: unknown): value is PluginMethodName {
  // The test for a string comes first because hasOwn turns its key into one: 1 would be looked up
  // as "1". Using "in" instead would accept "constructor" and "toString", which every plain object
  // inherits.
  return typeof value === "string" && Object.hasOwn(PLUGIN_METHODS, value);
}

/**
 * Widens a row to Method, so that code working with any name can read, say, permission as a
 * PluginPermission or null, without telling the literal types of the rows apart.
 */
export function methodOf(name: PluginMethodName): Method {
  // Nothing is checked here. An unknown name forced through the types gives undefined, or an
  // inherited member in the case of "constructor". The row is the table's own frozen object and no
  // copy.
  return PLUGIN_METHODS[name];
}

/** Whether the method travels as a stream: it is opened once, and then says more. */
export function isStreamMethod(name: PluginMethodName): boolean {
  // "jobs.register" is a registration and gives true; "components.markdown.mount" is a component
  // and gives false. The list is plain strings to the compiler, so a new kind counts as no stream,
  // without an error, until it is added here.
  return ["subscription", "store", "registration"].includes(methodOf(name).kind);
}
