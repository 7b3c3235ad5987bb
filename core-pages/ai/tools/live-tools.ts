/*
 * Builds the seven tools with which a model plans, reads, previews, creates, updates, restores and
 * diagnoses live plug-ins. The schema constants come first because the tools are built from them
 * while the module loads; the two factories are hoisted functions, so they can stand at the end. A
 * reading tool hands its input to the development service in the context and answers with the
 * result as JSON. A writing tool works in two stages: prepare gets a change from the service, and
 * execute commits that change if it is ready. Errors of both kinds pass through withToolErrors,
 * which turns them into a short text.
 */
import { messageOf } from "../../../shared/error-message";
import { asPlainObject } from "../../../shared/json/values";
import type { AssistantTool, AssistantToolContext, ToolInput } from "../../../ui/ai/assistant/contracts";
import type {
  LiveStatusRecord,
  PluginDevelopment,
  PreparedLiveChange,
} from "../../../ui/ai/assistant/plugin-development";
import { LIVE_UI_TONES } from "../../../ui/plugins/live/ui-records";
import {
  PLUGIN_PERMISSIONS,
  PLUGIN_SETTING_STORAGES,
  PLUGIN_SETTING_TYPES,
  SHA256_DIGEST_PATTERN,
} from "../../../ui/records/plugin-api/constants";
import { PLUGIN_LIMITS } from "../../../ui/records/plugin-api/limits";
import { PLUGIN_MANIFEST_JSON_SCHEMA } from "../../../ui/records/plugin-api/manifest-schema";
import { PLUGIN_ID_PATTERN } from "../../../ui/records/plugin-api/text-rules";
import { PLAN_LIMITS } from "../live/plan";

/**
 * Shared by the tools so that they agree on what an id looks like; the limit and the pattern come
 * from the records of the plug-in API.
 */
const pluginId = { type: "string", pattern: PLUGIN_ID_PATTERN, maxLength: PLUGIN_LIMITS.pluginIdCharacters };
const revision = { type: "string", pattern: SHA256_DIGEST_PATTERN };

/**
 * Spliced into both examples below, so that a block and a viewer show the same runtime and
 * renderer.
 */
const DRAWN = '"runtime": "live-sandboxed", "rendererMode": "live-declarative"';
/** Their schemas are long, and an example says as much to a model. */
const markdownBlocks = {
  type: "array",
  items: { type: "object" },
  description:
    `Blocks that the user puts into notes, such as {"id": "bed", "title": "Bed", ${DRAWN}, "permissions": [], ` +
    '"configSchema": {"version": 1, "type": "object", "properties": {}, "additionalProperties": false}}. This one mounts ' +
    'with the viewId "markdown-block-bed", and initialState.sourceNote.id is its note.',
};
const fileViewers = {
  type: "array",
  items: { type: "object" },
  description:
    `Viewers of files, such as {"id": "rows", "title": "Rows", ${DRAWN}, "permissions": ["ui.file.viewer", ` +
    '"assets.read"], "extensions": ["csv"], "mediaTypes": ["text/csv"], "maxBytes": 1000000, "content": "text"}. This one ' +
    'mounts with the viewId "rows", and initialState.content.text is the file. The plug-in needs both permissions.',
};

/** Of the whole schema, what a live plug-in can use: each question to the model carries it. */
function manifestSchema(): object {
  // The cast switches off the check of member names. A property that is renamed in the full schema
  // would come out undefined here and silently drop out of the JSON that the model gets.
  const { properties, required } = PLUGIN_MANIFEST_JSON_SCHEMA as unknown as {
    readonly properties: Readonly<Record<string, object>>;
    readonly required: readonly string[];
  };
  const { id, name, version, description, apiVersion, platforms, permissions, network, contributes } = properties;
  const kinds = asPlainObject(asPlainObject(contributes)["properties"]);
  // markdownBlocks and fileViewers are left out on purpose: the names used in the result below
  // then mean the short constants above. Taking them from here would shadow those and bring the
  // long schemas back.
  const { views, commands, navigationItems, settings, jobs } = kinds;
  // The result forbids additional members and describes neither entry nor integrity, so both have
  // to leave the required list as well. Otherwise no manifest could satisfy the schema. The
  // runtime is narrowed to a single constant value.
  return {
    type: "object",
    description:
      'A complete manifest-v2 live-sandboxed manifest, with apiVersion "^1.0" and platforms ["desktop"]. Give each view ' +
      "a navigation item, by which the user opens it. Ask for no permission that the code doesn't need.",
    additionalProperties: false,
    required: required.filter((member) => member !== "entry" && member !== "integrity"),
    properties: {
      ...{ id, name, version, description, apiVersion, runtime: { const: "live-sandboxed" } },
      ...{ platforms, permissions, network },
      contributes: {
        type: "object",
        additionalProperties: false,
        properties: { views, commands, navigationItems, markdownBlocks, fileViewers, settings, jobs },
      },
    },
  };
}

/**
 * The tones are filled in from LIVE_UI_TONES, but node types, method names and permissions are
 * plain text. A change to one of those elsewhere doesn't reach the model until this text is
 * changed too.
 */
const JAVASCRIPT =
  "Plain self-contained JavaScript whose default export is the activation function, which gets the plug-in API: no DOM, " +
  "no imports, no TypeScript, no JSX. `api.lifecycle.onMount(async ({ instanceId, viewId, initialState }) => …)` hears " +
  "of each view that opens. `api.forLifecycle(instanceId)` gives `request(method, params)`, " +
  "`subscribe(method, params, listener)` and `ui` with `setView(view)` and `onAction(({ action, values }) => …)`; call " +
  "`setView` again to show something else. A view is `{ version: 1, root }`, a node `{ id, type, … }` with an id of its " +
  "own: stack {children, gap}, heading {text, level}, text {text}, property-table {caption, rows: [{id, label, value, " +
  "tone}]}, search {query, columns, presentation} (a live list of notes; needs search.query), button {label, action}, " +
  "form {action, submitLabel, fields: [{id, type: text|textarea|number|checkbox|select, label, value, required, " +
  "options}]}, chart {chart: line|bar|scatter, label, series: [{tone, points: [{x, y}]}]}. Tones: " +
  `${LIVE_UI_TONES.join(", ")}. Methods, with the permission each needs: notes.get {id} (notes.read); search.query ` +
  "{query, options: {limit}} (search.query), which answers {rows: [{id, title, …}]}; metadata.get {id}, " +
  "metadata.subscribe {} (metadata.read); notes.create {input: {title, subdir, body, properties}}, notes.applyTextEdits " +
  "{id, mutation: {expectedBodyRevision, edits: [{from, to, insert}]}} with the bodyRevision of notes.get (notes.write); " +
  "notes.updateProperties {id, mutation: {changes}} (notes.properties.write); storage.get {area, key}, " +
  'storage.set {area, key, value} with area "synced" or "local"; workspace.openNote {id} (workspace.navigate). Notes ' +
  "take pictures of the web only from a site to which the manifest has a connection that the user approved.";

/**
 * Spread into the properties of create_live_plugin, so the keys here are the names of that tool's
 * input members. The manifest schema is computed once, when the module loads.
 */
const content = {
  manifest: manifestSchema(),
  javascript: { type: "string", maxLength: PLUGIN_LIMITS.liveJavaScriptBytes, description: JAVASCRIPT },
  css: {
    type: "string",
    maxLength: PLUGIN_LIMITS.liveCssBytes,
    description: "Optional scoped live-renderer CSS. URLs, imports, and arbitrary selectors are unsupported.",
  },
};

/** Each question to the model carries the tools, so that the long texts stand there once. */
const AS_IN_CREATE = "As in create_live_plugin.";
/**
 * Stands for javascript and css in an update. The manifest there borrows just the description,
 * since its type is an object.
 */
const changed = { type: "string", description: "Whole and new, as in create_live_plugin. Left out, it stays." };

/**
 * Renamed to the JSON Schema keywords so that the schemas below can use the shorthand. The limit
 * called items must not keep its name, which is a keyword of its own with another meaning.
 */
const { items: maxItems, text: maxLength, identifier, origin } = PLAN_LIMITS;
/**
 * The same maxItems bounds the list and maxLength each text in it. minLength refuses an empty
 * text, but a single space has length 1 and passes.
 */
const texts = { type: "array", maxItems, items: { type: "string", minLength: 1, maxLength } };
const shortName = { type: "string", minLength: 1, maxLength: identifier };

/**
 * A list of objects that takes no unknown members; `required` applies to each entry, not to the
 * list. For the settings of a plan, an entry with key, type and storage is enough, and purpose may
 * be left out.
 */
function listOf(properties: object, required: readonly string[]): object {
  return { type: "array", maxItems, items: { type: "object", additionalProperties: false, properties, required } };
}

/**
 * The request is the one required member, so a plan of a single sentence satisfies the schema. The
 * other members narrow what may be said once they are given.
 */
export const planPlugin = readingTool("plan", {
  name: "plan_plugin",
  description:
    "Checks a plan for a larger live plug-in before you write it, from what the user has said and nothing private: what " +
    "it shows, its settings, the names of its secrets, its permissions, connections, changes, jobs, made-up examples " +
    "and a summary of its side effects. A plan approves nothing. Small tools need none.",
  input_schema: {
    type: "object",
    additionalProperties: false,
    properties: {
      request: { type: "string", minLength: 1, maxLength: PLAN_LIMITS.request },
      plugin_id: pluginId,
      contributions: {
        type: "object",
        additionalProperties: false,
        properties: { views: texts, commands: texts, navigation_items: texts, search_presentations: texts },
      },
      settings: listOf(
        {
          key: shortName,
          type: { enum: PLUGIN_SETTING_TYPES },
          storage: { enum: PLUGIN_SETTING_STORAGES },
          purpose: { type: "string", minLength: 1, maxLength },
        },
        ["key", "type", "storage"],
      ),
      secret_names: texts,
      permissions: { type: "array", maxItems, items: { enum: PLUGIN_PERMISSIONS } },
      connections: listOf(
        {
          id: shortName,
          origin: { type: "string", maxLength: origin },
          origin_setting: { type: "string", maxLength: identifier },
        },
        ["id"],
      ),
      ...{ mutations: texts, jobs: texts, synthetic_fixtures: texts, side_effects: texts },
    },
    required: ["request"],
  },
});

/**
 * The first word goes to the action tracker, the second is the service method that prepare calls.
 * The types accept any pairing of the two, so a mismatch such as "update" with "prepareCreate"
 * would compile and record the wrong kind of action.
 */
export const createLivePlugin = writingTool("create", "prepareCreate", {
  name: "create_live_plugin",
  description:
    "Makes a small tool for the user that lives in Quimbel: a view, a block for notes or a viewer of files, with live data " +
    "from the vault, buttons and forms. Use it when the user asks for a tool, a dashboard or a view that no note can be. " +
    "The user sees it run and approves it; then it is on, and its navigation item opens it. One plug-in does one thing.",
  input_schema: {
    type: "object",
    additionalProperties: false,
    properties: { plugin_id: pluginId, ...content },
    required: ["plugin_id", "manifest", "javascript", "css"],
  },
});

/**
 * An input with plugin_id, expected_revision and css is complete: manifest and javascript were
 * left out and, as the model is told, stay as they are. The input goes to prepareUpdate as it
 * came, without the gaps being filled here.
 */
export const updateLivePlugin = writingTool("update", "prepareUpdate", {
  name: "update_live_plugin",
  description:
    'Changes a live plug-in. Read it with "get_live_plugin" first, and name the revision that you have read. The user ' +
    "sees the new version run and approves it.",
  input_schema: {
    type: "object",
    additionalProperties: false,
    properties: {
      ...{ plugin_id: pluginId, expected_revision: revision },
      manifest: { type: "object", description: changed.description },
      ...{ javascript: changed, css: changed },
    },
    required: ["plugin_id", "expected_revision"],
  },
});

/**
 * Two digests of the same form: expected_revision is the one that the model has read, revision the
 * one to go back to. Swapping them would still pass the schema.
 */
export const restorePluginRevision = writingTool("restore", "prepareRestore", {
  name: "restore_plugin_revision",
  description:
    'Takes a live plug-in back to an earlier revision, from "read_plugin_diagnostics". The user sees it run and approves it.',
  input_schema: {
    type: "object",
    additionalProperties: false,
    properties: { plugin_id: pluginId, expected_revision: revision, revision },
    required: ["plugin_id", "expected_revision", "revision"],
  },
});

export const getLivePlugin = readingTool("get", {
  name: "get_live_plugin",
  description: "Reads a live plug-in: its manifest, its revision, and with include_source its code.",
  input_schema: {
    type: "object",
    additionalProperties: false,
    properties: { plugin_id: pluginId, revision, include_source: { type: "boolean" } },
    required: ["plugin_id"],
  },
});

/**
 * These members carry neither the manifest schema nor the length limits, just a pointer to
 * create_live_plugin. The tool therefore has to be offered together with that one, or the pointer
 * leads nowhere.
 */
export const previewLivePlugin = readingTool("preview", {
  name: "preview_live_plugin",
  description:
    "Runs a live plug-in once without showing or keeping it, and tells what it said and what went wrong. It reads the " +
    "vault and changes nothing. Use it for code that you aren't sure of, before you ask the user.",
  input_schema: {
    type: "object",
    additionalProperties: false,
    properties: {
      plugin_id: pluginId,
      manifest: { type: "object", description: AS_IN_CREATE },
      javascript: { type: "string", description: AS_IN_CREATE },
      css: { type: "string", description: AS_IN_CREATE },
    },
    required: ["plugin_id", "manifest", "javascript", "css"],
  },
});

export const readPluginDiagnostics = readingTool("diagnostics", {
  name: "read_plugin_diagnostics",
  description: "Tells what went wrong in a live plug-in since the window opened, and which revisions of it there are.",
  input_schema: {
    type: "object",
    additionalProperties: false,
    properties: { plugin_id: pluginId },
    required: ["plugin_id"],
  },
});

/**
 * A new tool has to be named here as well as exported, or whoever takes the tools from this list
 * won't find it.
 */
export const LIVE_TOOLS: readonly AssistantTool[] = [
  ...[planPlugin, createLivePlugin, getLivePlugin, previewLivePlugin, updateLivePlugin],
  ...[restorePluginRevision, readPluginDiagnostics],
];

/**
 * The part of a tool that describes it to the model; the factories below add what it does.
 */
type Definition = Pick<AssistantTool, "name" | "description" | "input_schema">;

/**
 * Throws instead of returning undefined, so the factories can call an operation on the result
 * directly. Both call it inside withToolErrors, which passes this message on to the model.
 */
function requirePluginDevelopment({ pluginDevelopment }: AssistantToolContext): PluginDevelopment {
  if (pluginDevelopment) return pluginDevelopment;
  throw new Error("Live customization development is unavailable in this workspace.");
}

/**
 * The operation is the name of a method of the service, looked up at the time of the call:
 * "preview" runs `preview(input, { signal })`. The service comes from the context of that call, so
 * one tool object serves different contexts.
 */
function readingTool(operation: "plan" | "get" | "preview" | "diagnostics", definition: Definition): AssistantTool {
  return {
    ...definition,
    execute: (input, context) =>
      withToolErrors(async () => {
        const { signal } = context;
        // The await has to come before JSON.stringify, which would turn a bare promise into "{}".
        return JSON.stringify(await requirePluginDevelopment(context)[operation](input, { signal }));
      }),
  };
}

/**
 * Splits a write so that a confirmation can come between its halves. What prepare returns is
 * handed to execute as its preparation, and commit is called in execute alone.
 */
function writingTool(
  op: "create" | "update" | "restore",
  operation: "prepareCreate" | "prepareUpdate" | "prepareRestore",
  definition: Definition,
): AssistantTool {
  return {
    ...definition,
    isWrite: true,
    prepare: (input, context) =>
      withToolErrors(() => requirePluginDevelopment(context)[operation](input, { signal: context.signal })),
    // The input is ignored here: what gets committed is the change that was prepared, not one
    // worked out again from the input.
    execute: (_input, context, preparation) =>
      withToolErrors(async () => {
        const prepared = preparation as PreparedLiveChange | LiveStatusRecord | undefined;
        // With "ready", the answer is what commit gives. With another status there is nothing to
        // commit, and the record itself becomes the answer. Without a preparation, the result is
        // undefined.
        const result = prepared?.status === "ready" ? await prepared.commit() : (prepared as ToolInput | undefined);
        const { status, pluginId: id, revision: kept } = result ?? {};
        // A record is kept just for a change that took effect. If commit answers {status:
        // "updated", pluginId: "bed", revision: "r2"}, the tracker gets ("bed", "r2", "update").
        // An undefined status becomes the text "undefined", which isn't in the list.
        if (["created", "updated", "restored"].includes(String(status))) {
          context.actionTracker?.recordPlugin(String(id), String(kept), op);
        }
        return JSON.stringify(result ?? { status: "not-found" });
      }),
  };
}

/** The model is told what is wrong first, and where. */
async function withToolErrors<T>(run: () => Promise<T>): Promise<T> {
  try {
    // The await keeps a rejection inside the try; returning the bare promise would let it pass the
    // catch. An error thrown before `run` returns a promise is caught too.
    return await run();
  } catch (error) {
    // Errors without these members are the ordinary case, and the defaults make both lists empty
    // for them.
    const { diagnostics = [], issues = [] } = error as {
      readonly diagnostics?: readonly { readonly message: string; readonly path?: string }[];
      readonly issues?: readonly { readonly message: string; readonly path?: string }[];
    };
    // Diagnostics take the places first: of four diagnostics and three issues, the four and the
    // first issue remain.
    const findings = [...diagnostics, ...issues].slice(0, 5);
    const lines = findings.map(({ message, path }) => (path ? `${path}: ${message}` : message));
    // `||` matters here, because joining no lines gives an empty text, which `??` would keep. So
    // findings win over the error's own message, and the fixed sentence is the last resort. The
    // original error stays reachable as the cause.
    throw new Error(lines.join("\n") || messageOf(error) || "Live customization failed.", { cause: error });
  }
}
