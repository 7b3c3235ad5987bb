/*
 * Builds the JSON Schema of a manifest from small fragments: helpers for closed objects and
 * bounded lists, then identifiers and texts, then the kinds of contribution, and last the manifest
 * around them. Patterns, enumerations and limits come from shared constants, so a change there
 * reaches the schema too. Fragments such as localId and permissions are used by reference in many
 * places, so an edit to one changes them all. They must be defined before use, since the constants
 * are evaluated from top to bottom.
 */
import { deepFreeze } from "../../note/properties/plain-data";
import {
  EDITOR_EXTENSION_MODES,
  EDITOR_EXTENSION_PRIORITY_TIERS,
  FILE_VIEWER_RENDERER_MODES,
  MARKDOWN_BLOCK_RENDERER_MODES,
  NOTE_ACTION_SURFACES,
  PLUGIN_HOST_API_VERSION,
  PLUGIN_PERMISSIONS,
  PLUGIN_PLATFORMS,
  PLUGIN_RUNTIMES,
  SHA256_DIGEST_PATTERN,
} from "./constants";
import { PLUGIN_LIMITS } from "./limits";
import { displayTitleSchema, pluginSettingFieldSchema } from "./setting-field-schema";
import { CONFIG_KEY_PATTERN, LOCAL_ID_PATTERN, PLUGIN_ID_PATTERN } from "./text-rules";

type Schema = Readonly<Record<string, unknown>>;

/** An object with these members and no others. Those in `optional` may be missing. */
function closed(properties: Readonly<Record<string, Schema>>, optional: readonly string[] = []) {
  // Whatever isn't named as optional is required: id, title and icon with ["icon"] give ["id",
  // "title"]. An optional name that isn't among the properties has no effect.
  const required = Object.keys(properties).filter((name) => !optional.includes(name));
  return { type: "object", required, additionalProperties: false, properties } as const;
}

/**
 * By default an empty list is refused, so an author leaves the member out instead. The network
 * list passes 0 to allow an empty one.
 */
function list(items: Schema, maxItems: number, minItems = 1): Schema {
  return { type: "array", minItems, maxItems, items };
}

/**
 * Unlike a plain list, this one may be empty unless a minimum is given, as with permissions, where
 * [] is a valid answer.
 */
function distinct(items: Schema, maxItems: number, minItems = 0): Schema {
  return { ...list(items, maxItems, minItems), uniqueItems: true };
}

/**
 * JSON Schema looks for a pattern anywhere in the string, so anchors within the pattern itself are
 * what hold it to the whole id.
 */
const localId = { type: "string", pattern: LOCAL_ID_PATTERN, maxLength: PLUGIN_LIMITS.localIdCharacters };
const settingKey = { type: "string", pattern: CONFIG_KEY_PATTERN, maxLength: PLUGIN_LIMITS.identityCharacters };
const prose = { type: "string", maxLength: PLUGIN_LIMITS.descriptionCharacters };
/**
 * The schema counts characters where the limit is named in bytes. A character takes at least one
 * byte in UTF-8, so this bound can't refuse a path that keeps to the byte limit.
 */
const path = { type: "string", minLength: 1, maxLength: PLUGIN_LIMITS.pathBytes };
const name = { type: "string", minLength: 1, maxLength: PLUGIN_LIMITS.identityCharacters };
const runtime = { enum: PLUGIN_RUNTIMES };
const permissions = distinct({ enum: PLUGIN_PERMISSIONS }, PLUGIN_PERMISSIONS.length);
/**
 * Styles and assets are bounded separately here. Their sum, and the entry beside them, can't be
 * expressed by this fragment. A list that is given names at least one path.
 */
const paths = distinct(path, PLUGIN_LIMITS.packageFiles - 1, 1);

const titled = { id: localId, title: displayTitleSchema };
const contribution = { ...titled, icon: localId };
/**
 * An icon is optional by default and may be missing from the properties altogether. Kinds built
 * from `titled` alone therefore refuse an icon as an unknown member.
 */
const declarations = (properties: Readonly<Record<string, Schema>>, optional: readonly string[] = ["icon"]) =>
  list(closed(properties, optional), PLUGIN_LIMITS.contributionItemsPerKind);

const described = { title: displayTitleSchema, description: prose };
/**
 * Each branch fixes another value of type, so no field can match two of them, as oneOf demands.
 * For numbers, the same word serves as that value and as the type of default, minimum and maximum:
 * an "integer" field can't have the default 2.5.
 */
const configField = {
  oneOf: [
    closed({ type: { const: "boolean" }, ...described, default: { type: "boolean" } }, [
      "title",
      "description",
      "default",
    ]),
    ...["number", "integer"].map((type) =>
      closed({ type: { const: type }, ...described, default: { type }, minimum: { type }, maximum: { type } }, [
        ...["title", "description", "default", "minimum", "maximum"],
      ]),
    ),
    closed(
      {
        type: { const: "string" },
        ...described,
        default: { type: "string" },
        enum: distinct(prose, PLUGIN_LIMITS.markdownBlockConfigProperties, 1),
        minLength: { type: "integer", minimum: 0, maximum: PLUGIN_LIMITS.markdownBlockConfigBytes },
        maxLength: { type: "integer", minimum: 0, maximum: PLUGIN_LIMITS.markdownBlockConfigBytes },
      },
      ["title", "description", "default", "enum", "minLength", "maxLength"],
    ),
  ],
};
/**
 * A schema for a schema: the author has to write version 1, type "object" and additionalProperties
 * false literally, hence the const values. The inner properties are an open map with bounded keys,
 * and its values follow configField. The name "required" is a member of the author's document here
 * and may be left out.
 */
const configSchema = closed(
  {
    version: { const: 1 },
    type: { const: "object" },
    properties: {
      type: "object",
      propertyNames: settingKey,
      maxProperties: PLUGIN_LIMITS.markdownBlockConfigProperties,
      additionalProperties: configField,
    },
    additionalProperties: { const: false },
    required: distinct(settingKey, PLUGIN_LIMITS.markdownBlockConfigProperties),
  },
  ["required"],
);

/**
 * The same names serve as members and as the optional ones, so an empty query is valid and a name
 * added here is optional at once. Note types are local ids, while the other lists hold free names.
 */
const noteQueryLists = ["noteTypes", "allTags", "anyTags", "requiredProperties"];
const noteQuery = closed(
  Object.fromEntries(
    noteQueryLists.map((member) => [
      member,
      distinct(member === "noteTypes" ? localId : name, PLUGIN_LIMITS.noteActionQueryItems),
    ]),
  ),
  noteQueryLists,
);

/**
 * An interval has two branches, one with minutes and one with minutesSetting. Because both are
 * closed, a trigger with both members matches neither, and one without them fails too.
 */
const jobTrigger = {
  oneOf: [
    closed({ type: { const: "startup" } }),
    closed({ type: { const: "vault-change" }, noteSetting: settingKey }),
    closed({
      type: { const: "interval-while-active" },
      minutes: {
        type: "integer",
        minimum: PLUGIN_LIMITS.jobIntervalMinutesMin,
        maximum: PLUGIN_LIMITS.jobIntervalMinutesMax,
      },
    }),
    closed({ type: { const: "interval-while-active" }, minutesSetting: settingKey }),
    closed({ type: { const: "command" }, command: localId }),
    closed({ type: { const: "asset-change" }, pathSetting: settingKey }),
  ],
};

/**
 * Every kind is optional here, and the manifest below adds minProperties so that at least one is
 * present. A new kind has to be named in the optional list as well, or each manifest would have to
 * declare it. Settings are one object with sections, and jobs are a plain list with a limit of
 * their own.
 */
const contributes = closed(
  {
    views: declarations(contribution),
    commands: declarations(contribution),
    navigationItems: declarations({ ...contribution, view: localId }),
    searchPresentations: declarations(contribution),
    markdownBlocks: declarations({
      ...titled,
      runtime,
      rendererMode: { enum: MARKDOWN_BLOCK_RENDERER_MODES },
      configSchema,
      permissions,
    }),
    editorExtensions: declarations({
      ...titled,
      hostApiVersion: { const: PLUGIN_HOST_API_VERSION },
      appliesTo: closed(
        {
          modes: distinct({ enum: EDITOR_EXTENSION_MODES }, EDITOR_EXTENSION_MODES.length, 1),
          noteTypes: distinct(localId, PLUGIN_LIMITS.editorExtensionNoteTypes, 1),
        },
        ["noteTypes"],
      ),
      priority: closed({
        tier: { enum: EDITOR_EXTENSION_PRIORITY_TIERS },
        order: {
          type: "integer",
          minimum: PLUGIN_LIMITS.editorExtensionPriorityOrderMin,
          maximum: PLUGIN_LIMITS.editorExtensionPriorityOrderMax,
        },
      }),
      configSchema,
    }),
    noteActions: declarations({
      ...contribution,
      runtime,
      permissions,
      surfaces: distinct({ enum: NOTE_ACTION_SURFACES }, NOTE_ACTION_SURFACES.length, 1),
      appliesTo: noteQuery,
    }),
    fileViewers: declarations({
      ...contribution,
      runtime,
      rendererMode: { enum: FILE_VIEWER_RENDERER_MODES },
      permissions,
      extensions: distinct({ type: "string", maxLength: 32 }, PLUGIN_LIMITS.fileViewerExtensions, 1),
      mediaTypes: distinct({ type: "string", maxLength: 193 }, PLUGIN_LIMITS.fileViewerMediaTypes, 1),
      maxBytes: { type: "integer", minimum: 1, maximum: PLUGIN_LIMITS.fileViewerMaxBytes },
      content: { enum: ["bytes", "text"] },
    }),
    settings: closed({
      sections: list(
        closed({ ...titled, fields: list(pluginSettingFieldSchema, PLUGIN_LIMITS.settingFields) }),
        PLUGIN_LIMITS.settingSections,
      ),
    }),
    jobs: list(
      closed({
        ...titled,
        triggers: list(jobTrigger, PLUGIN_LIMITS.jobTriggers),
        concurrency: { const: "skip-if-running" },
      }),
      PLUGIN_LIMITS.jobs,
    ),
  },
  [
    ...["views", "commands", "navigationItems", "searchPresentations", "markdownBlocks"],
    ...["editorExtensions", "noteActions", "fileViewers", "settings", "jobs"],
  ],
);

/**
 * The JSON Schema of a manifest, for editors, for other tools and for language models that write one. What one part
 * asks of another, such as a permission for each job, only the check itself tells.
 */
export const PLUGIN_MANIFEST_JSON_SCHEMA = deepFreeze({
  $schema: "https://json-schema.org/draft/2020-12/schema",
  $id: "urn:quimbel:plugin-manifest:2",
  title: "Quimbel plug-in manifest",
  ...closed(
    {
      id: { type: "string", pattern: PLUGIN_ID_PATTERN, maxLength: PLUGIN_LIMITS.pluginIdCharacters },
      name: displayTitleSchema,
      version: { type: "string" },
      description: prose,
      apiVersion: { type: "string" },
      runtime,
      platforms: distinct({ enum: PLUGIN_PLATFORMS }, PLUGIN_PLATFORMS.length, 1),
      permissions,
      contributes: { ...contributes, minProperties: 1 },
      network: list(
        {
          oneOf: [
            closed({ id: localId, origin: { type: "string", maxLength: PLUGIN_LIMITS.pathBytes } }),
            closed({ id: localId, originSetting: settingKey, requireHttps: { const: true } }),
          ],
        },
        PLUGIN_LIMITS.networkConnections,
        0,
      ),
      entry: path,
      styles: paths,
      assets: paths,
      editorExtensionBuild: closed({ proofVersion: { const: 1 }, path }),
      integrity: { type: "object", additionalProperties: { type: "string", pattern: SHA256_DIGEST_PATTERN } },
    },
    ["description", "network", "entry", "styles", "assets", "editorExtensionBuild", "integrity"],
  ),
});
