/*
 * Tests the check of a manifest, its JSON Schema, and the smaller checks of setting fields,
 * origins and block configurations. Most manifest tests take a complete valid document, change one
 * place through `changed`, and look for the finding as text. The schema test walks that same
 * document alongside the schema and removes one member after another, so that schema and check
 * can't drift apart unnoticed for the members it reaches.
 */
import { describe, expect, it } from "vitest";
import { contentRevision } from "../../../shared/json/digest";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { type BlockConfigSchema, validateMarkdownBlockConfig } from "./block-config";
import { type PluginManifestV2, validatePluginManifestV2 } from "./manifest";
import { PLUGIN_MANIFEST_JSON_SCHEMA } from "./manifest-schema";
import { canonicalHttpsOrigin } from "./network-connections";
import { findSettingFieldProblem } from "./settings";
import { fullManifest, liveManifest, nativeManifest } from "./test-manifest";

/** Every finding as "code path: message". */
function findingsOf(document: unknown): string[] {
  const result = validatePluginManifestV2(document);
  return result.ok ? [] : result.issues.map(({ code, path, message }) => `${code} ${path}: ${message}`);
}

/** The full manifest with one member changed; a path that ends in "+" adds to a list. */
function changed(path: string, value: unknown): PlainObject {
  // The trip through JSON gives a deep copy, so that a change made for one row can't reach the
  // next.
  const document: PlainObject = JSON.parse(JSON.stringify(fullManifest()));
  // The path starts with a slash, so the first piece is empty and is dropped:
  // "/contributes/views/0" gives "contributes", "views" and "0".
  const steps = path.split("/").slice(1);
  const last = steps.pop()!;
  // For "/id" no steps are left and the parent is the document itself. A step such as "0" also
  // works on an array, where an index is a property name.
  const parent = steps.reduce((at, step) => at[step] as PlainObject, document);
  // Undefined deletes the member instead of storing it, since a key without a value isn't the same
  // as a missing one. Other values replace a member or add a new one.
  if (last === "+") (parent as unknown as unknown[]).push(value);
  else if (value === undefined) delete parent[last];
  else parent[last] = value;
  return document;
}

describe("manifest", () => {
  it("gives an unchangeable copy in the author's order, with canonical origins", () => {
    const document = fullManifest();
    const result = validatePluginManifestV2(document);
    expect(result).toMatchObject({ ok: true });
    const { manifest } = result as { manifest: PluginManifestV2 };
    expect(manifest.network?.[0]).toEqual({ id: "api", origin: "https://api.example.com" });
    // Comparing the lists of keys also compares their order, which toEqual on the objects would
    // ignore.
    expect(Object.keys(manifest)).toEqual(Object.keys(document));
    // A push onto a frozen array throws, which shows that the lists within the manifest are frozen
    // and not merely the outer object.
    expect(() => (manifest.contributes.views as unknown[]).push(1)).toThrow();
    expect(findingsOf(liveManifest())).toEqual([]);
  });

  // The same id as the view that is already declared. Added to the commands, it must collide,
  // because ids are shared between the kinds of contribution.
  const view = { id: "panel", title: "Panel" };
  const settings = "/contributes/settings/sections/0";
  // Rows address triggers by their position in the full manifest: 1 names a note setting, 2 has
  // fixed minutes and 4 names a command. An added one lands at 6. Reordering them in the fixture
  // breaks these rows.
  const trigger = "/contributes/jobs/0/triggers";
  // The finding is a fragment of "code path: message", as long as the row needs. Some rows break
  // one part by changing another: without views, the navigation item points at nothing. Others sit
  // just past a bound, such as 257 views, 33 jobs or a byte cap of 10 MiB and 1. The accented
  // letter in allTags is written as two code points, which isn't its composed form.
  const rows: [path: string, value: unknown, finding: string][] = [
    ["/id", "Hello", "manifest.invalid-id /id"],
    ["/author", "me", 'manifest.unknown-field /author: Unknown field "author".'],
    ["/platforms", ["desktop", "desktop"], "manifest.invalid-platforms"],
    ["/permissions/+", "notes.delete", "manifest.invalid-permissions"],
    ["/contributes", {}, "manifest.invalid-contributes /contributes: At least one contribution is required."],
    ["/contributes", [], "manifest.invalid-contributes /contributes: Expected a contributions object."],
    [
      "/contributes/views/+",
      null,
      "manifest.invalid-contribution /contributes/views/1: Expected a contribution object.",
    ],
    [
      "/contributes/views",
      Array(257).fill(view),
      "contributes/views: Expected a non-empty bounded contribution array.",
    ],
    ["/contributes/commands/+", view, 'Contribution ID "panel" is already declared at /contributes/views/0/id.'],
    ["/contributes/navigationItems/0/view", "greet", "/contributes/navigationItems/0/view: Navigation item must"],
    ["/contributes/views", undefined, "Navigation item must reference a declared view."],
    ["/contributes/noteActions/0/permissions", [], "A note action must declare ui.note.action."],
    ["/contributes/noteActions/0/appliesTo/allTags", ["e\u0301"], "appliesTo/allTags: Expected a bounded list"],
    ["/contributes/fileViewers/0/maxBytes", 0, "Invalid file-viewer byte cap."],
    ["/contributes/fileViewers/0/maxBytes", 10 * 1024 * 1024 + 1, "Invalid file-viewer byte cap."],
    ["/contributes/fileViewers/0/extensions", [".pdf"], "fileViewers/0/extensions"],
    ["/contributes/fileViewers/0/mediaTypes", ["application/PDF"], "fileViewers/0/mediaTypes"],
    ["/contributes/fileViewers/0/runtime", "sandboxed-page", "manifest.incoherent-runtime"],
    ["/contributes/fileViewers/0/rendererMode", "live-declarative", "manifest.incoherent-runtime"],
    ["/contributes/noteActions/0/permissions/+", "notes.trash", "The plug-in doesn't ask for notes.trash."],
    ["/contributes/editorExtensions/0/hostApiVersion", "1.0", "Expected editor-extension host API 1.0.0."],
    ["/contributes/editorExtensions/0/icon", "hand", "manifest.unknown-field"],
    ["/contributes/editorExtensions/0/priority/order", 2.5, "Invalid editor-extension tier or order."],
    [
      ...(["/contributes/editorExtensions/0/configSchema", []] as const),
      "manifest.invalid-markdown-block /contributes/editorExtensions/0/configSchema: Expected a versioned config schema.",
    ],
    ["/contributes/markdownBlocks/0/rendererMode", "sandboxed-page", "Unknown Markdown block renderer mode."],
    [`${settings}/id`, "General", "Invalid section ID."],
    [`${settings}/fields/+`, { key: "home", type: "text", title: "Home", storage: "local" }, "Duplicate setting key."],
    [`${settings}/fields`, [], "Expected non-empty setting fields."],
    ["/contributes/jobs/0/concurrency", "queue", "Only skip-if-running is supported."],
    ["/contributes/jobs/0/id", "greet", "ID is already declared at /contributes/commands/0/id."],
    ["/contributes/jobs", [], "manifest.invalid-job /contributes/jobs: Expected between 1 and 32 jobs."],
    ["/contributes/jobs", Array(33).fill({}), "manifest.too-many-jobs"],
    [`${trigger}/1/noteSetting`, "file", "/triggers/1/noteSetting: Expected a declared note setting."],
    [`${trigger}/2/minutes`, 4, "Interval is outside supported bounds."],
    [`${trigger}/2/minutesSetting`, "every", "Declare exactly one of minutes or minutesSetting."],
    [`${trigger}/4/command`, "panel", "Expected a declared command ID."],
    [`${trigger}/+`, { type: "interval-while-active", minutes: 20 }, "triggers/6: Duplicate job trigger."],
    ["/network/0/originSetting", "server", "Declare exactly one fixed or setting-derived origin."],
    ["/network/1/requireHttps", false, "Setting-derived origins require HTTPS."],
    ["/network/1/originSetting", "home", "Expected a declared URL setting."],
    ["/network", [], "network.request requires at least one declared connection."],
    ["/entry", "index.html", "Native entry must be .js or .mjs."],
    ["/entry", "main.MJS", "Native entry must be .js or .mjs."],
    ["/styles", ["main.css", "main.js"], "manifest.duplicate-path /styles/1"],
    ["/assets/+", "../secret", "Invalid canonical plugin-relative path."],
    ["/integrity", undefined, "Packaged plugins require a closed integrity map."],
    ["/integrity/extra.js", contentRevision(""), "manifest.integrity-path-mismatch /integrity"],
    ["/integrity/main.js", contentRevision("").toUpperCase(), "manifest.invalid-integrity /integrity/main.js"],
    ["/editorExtensionBuild/proofVersion", 2, "Expected a version-1 canonical JSON build-proof path."],
  ];
  it.each(rows)("refuses what was changed at %s", (path, value, finding) => {
    const findings = findingsOf(changed(path, value));
    // Exactly one finding may contain the text, so a problem that is reported twice fails as well.
    // Other findings beside it are allowed, since one change can have several consequences.
    expect(findings.filter((text) => text.includes(finding))).toHaveLength(1);
  });

  it("asks for the permissions that are needed, and for no others", () => {
    const everything = fullManifest();
    // These permissions are valid in themselves, but a plain native manifest declares nothing that
    // would need them.
    const needless = ["secrets.use", "network.request", "jobs.schedule", "ui.editor.extension", "ui.note.action"];
    // What follows the first ": " is the message. A message with a further ": " would be cut off
    // there.
    const messagesOf = (document: unknown) => findingsOf(document).map((text) => text.split(": ")[1]);
    expect(messagesOf({ ...everything, permissions: ["notes.read"] })).toEqual([
      "Declared connections require network.request.",
      "Secret fields require secrets.use.",
      "Declared jobs require jobs.schedule.",
      "Declared editor extensions require ui.editor.extension.",
      "Declared note actions require ui.note.action.",
      "Declared file viewers require ui.file.viewer.",
      "Declared file viewers require assets.read.",
    ]);
    // Findings come in the order of the check and not of the list: secrets.use is listed first
    // above, yet network.request is reported first.
    expect(messagesOf(nativeManifest({ permissions: [...needless, "ui.file.viewer"] }))).toEqual([
      "network.request requires at least one declared connection.",
      "secrets.use requires at least one declared secret field.",
      "jobs.schedule requires at least one declared job.",
      "ui.editor.extension requires at least one declared editor extension.",
      "ui.note.action requires at least one declared note action.",
      "ui.file.viewer requires at least one declared file viewer.",
    ]);
    expect(messagesOf(liveManifest({ permissions: ["ui.editor.embed"] }))).toEqual(["ui.editor.embed is native-only."]);
  });

  it("holds a package to its number of files", () => {
    // The integrity map must name exactly the files of the package, so it is built from the same
    // paths. Equal digests will do, because the check sees the document and not the files.
    const manifestWith = (count: number) => {
      const assets = Array.from({ length: count }, (_, index) => `a/${index}.svg`);
      const paths = ["main.js", ...assets];
      return nativeManifest({
        assets,
        integrity: Object.fromEntries(paths.map((path) => [path, contentRevision("")])),
      });
    };
    // With main.js, 998 assets make 999 listed files, which is accepted. One asset more makes 1000
    // and is refused as more than 1000, so the count includes one file beyond those listed.
    expect(findingsOf(manifestWith(998))).toEqual([]);
    expect(findingsOf(manifestWith(999))).toEqual([
      "manifest.invalid-path-list /: Installed payload exceeds 1000 files.",
    ]);
  });

  it("finds everything in documents of any shape, and throws at none", () => {
    const document = changed("/contributes/views/0", null);
    // Together with the empty view, six parts now have a wrong shape. More than five findings
    // means that the check goes on after the first of them.
    Object.assign(document, { permissions: {}, network: [null], styles: [1], integrity: [], runtime: {} });
    expect(findingsOf(document).length).toBeGreaterThan(5);
    const cycle: PlainObject = nativeManifest();
    // The manifest contains itself, so following it without care would not end, and JSON.stringify
    // would throw.
    cycle["description"] = cycle;
    // The last value throws as soon as its id is read. For each of these the check must answer
    // with a single finding and let no error out.
    for (const value of [
      null,
      [],
      "x",
      cycle,
      {
        get id() {
          throw new Error();
        },
      },
    ])
      expect(findingsOf(value)).toHaveLength(1);
  });

  it("has a schema that asks for the same members", () => {
    // Differences are collected and compared once at the end, so that a failure shows them
    // together.
    const differences: string[] = [];
    const compare = (schema: SchemaNode, value: unknown, path: string): void => {
      if (Array.isArray(value)) {
        // The items of a list share one schema, and the index goes into the path so that `changed`
        // can find the item again.
        for (const [index, item] of value.entries()) compare(schema.items!, item, `${path}/${index}`);
      } else if (isPlainObject(value)) {
        // Where a schema offers alternatives, the members must be compared with the one that this
        // value follows. Otherwise a startup trigger would be held to the members of an interval.
        const node = schema.properties ? schema : (schema.oneOf?.find((option) => fits(option, value)) ?? schema);
        for (const [name, member] of Object.entries(value)) {
          // Objects with free keys, such as the integrity map, have no listed properties, and
          // their values follow additionalProperties. If that is false or missing, the member
          // counts as unknown.
          const inner = node.properties ? node.properties[name] : node.additionalProperties;
          if (inner) compare(inner, member, `${path}/${name}`);
          else differences.push(`${path}/${name} is unknown`);
        }
        // This loop goes over the names in the schema and not in the value, so members that the
        // value leaves out are tried too.
        for (const name of Object.keys(node.properties ?? {})) {
          const findings = findingsOf(changed(`${path}/${name}`, undefined));
          const isMissed = findings.some((text) => text.startsWith(`manifest.missing-field ${path}/${name}:`));
          const isRequired = node.required!.includes(name);
          // The two directions differ. Removing a required member must give some finding, of
          // whatever kind. Removing an optional one may give findings, but not that the member is
          // missing: without /contributes/views the navigation item is refused, which says nothing
          // against views being optional.
          if (isRequired ? findings.length === 0 : isMissed) differences.push(`${path}/${name}`);
        }
      }
    };
    // The walk follows the full manifest, so a part of the schema is compared as far as that
    // document uses it. The empty path makes the first members "/id", "/name" and so on.
    compare(PLUGIN_MANIFEST_JSON_SCHEMA as SchemaNode, fullManifest(), "");
    expect(differences).toEqual([]);
  });
});

/**
 * Holds the keywords that the walk reads. Patterns, lengths and other bounds aren't compared.
 */
interface SchemaNode {
  readonly properties?: Readonly<Record<string, SchemaNode>>;
  readonly required?: readonly string[];
  readonly additionalProperties?: SchemaNode | false;
  readonly items?: SchemaNode;
  readonly oneOf?: readonly SchemaNode[];
  readonly const?: unknown;
}

/**
 * Picks a branch by its required members and fixed values. An interval with minutes fails the
 * branch that requires minutesSetting, though both have the same type. Values of members without a
 * const aren't looked at.
 */
function fits({ properties = {}, required = [] }: SchemaNode, value: PlainObject): boolean {
  return (
    required.every((name) => value[name] !== undefined) &&
    Object.entries(properties).every(([name, member]) => member.const === undefined || member.const === value[name])
  );
}

describe("settings", () => {
  // A valid field that each row overrides. Its storage "synced" stays unless replaced, which is
  // why the row of type "secret" is refused for its storage.
  const text = { key: "a", type: "text", title: "A", storage: "synced" };
  // Null means that the field is accepted. Two seedlings count as 2 characters although their
  // length in JavaScript is 4. The default 0.3 fits the step 0.1 although 0.3 / 0.1 gives
  // 2.9999999999999996, so the comparison has to allow for rounding. Steps count from the minimum:
  // from 1 by 2 come 1, 3 and 5, but not 4. A default of blanks counts as empty where a value is
  // required.
  it.each([
    [{ ...text, key: "1a" }, "This plugin setting field is malformed."],
    [{ ...text, minLength: 5, maxLength: 3 }, "Text setting bounds are reversed."],
    [{ ...text, required: true, default: "   " }, "The text default is outside its declared bounds."],
    [{ ...text, default: "🌱🌱", maxLength: 2 }, null],
    [{ ...text, storage: "encrypted-secret" }, "Non-secret settings require synced or local storage."],
    [{ ...text, type: "secret" }, "Secret settings require encrypted-secret storage."],
    [{ ...text, type: "number", step: 0 }, "Number setting bounds are malformed."],
    [{ ...text, type: "number", step: 0.1, default: 0.3 }, null],
    [{ ...text, type: "number", min: 1, step: 2, default: 4 }, "The number default does not match its declared step."],
    [{ ...text, type: "checkbox", default: "yes" }, "Checkbox defaults must be booleans."],
    [{ ...text, type: "select", options: [] }, "Select settings need bounded options."],
    [{ ...text, type: "select", options: [{ value: "10", title: "Ten" }] }, "Select setting options are malformed."],
    [{ ...text, type: "folder", required: true, default: " " }, "A required reference default cannot be empty."],
  ])("checks the field %j", (field, problem) => {
    expect(findSettingFieldProblem(field)).toBe(problem);
  });

  it("limits how many there are", () => {
    // The index keeps the keys distinct, so that no finding about duplicates joins the one about
    // the number.
    const fields = (count: number, type: string, storage: string) =>
      Array.from({ length: count }, (_, index) => ({ key: `k${index}`, type, title: "K", storage }));
    const sections = (list: unknown[]) => ({ sections: [{ id: "a", title: "A", fields: list }] });
    // One above the limit of 32, but well below the 256 fields that are allowed in all. The
    // permission for secrets is declared further down, as its absence would be a second finding.
    const secrets = fields(33, "secret", "encrypted-secret");
    expect(findingsOf(nativeManifest({ contributes: { settings: sections(fields(257, "text", "local")) } }))).toEqual([
      "manifest.invalid-settings /contributes/settings: At most 256 fields may be declared.",
    ]);
    expect(
      findingsOf(nativeManifest({ permissions: ["secrets.use"], contributes: { settings: sections(secrets) } })),
    ).toEqual(["manifest.too-many-secrets /contributes/settings: At most 32 secret fields may be declared."]);
  });
});

// Letters become lower case, the default port 443 and the closing slash go, and "ü" turns into its
// ASCII form, while port 8443 stays. Among those refused, 2130706433 is 127 × 2^24 + 1, which a
// URL parser reads as 127.0.0.1. The origin that ends in a line break matters because such a
// parser drops the break without complaint.
it.each([
  ["https://example.com", "https://example.com"],
  ["https://EXAMPLE.com:443/", "https://example.com"],
  ["https://bücher.example:8443", "https://xn--bcher-kva.example:8443"],
  ...[
    ...[
      "http://example.com",
      "https://example.com/a",
      "https://example.com/?a",
      "https://a@example.com",
      "example.com",
    ],
    ...["https://localhost", "https://a.localhost", "https://printer.local", "https://example.com.", "https://*.a.com"],
    ...["https://127.0.0.1", "https://2130706433", "https://[::1]", "https://a.com\n", ""],
  ].map((origin) => [origin, null]),
])("takes %j as the origin %s", (value, origin) => {
  expect(canonicalHttpsOrigin(value)).toBe(origin);
});

describe("configuration of a block", () => {
  // The note may have 100,000 characters by its own rule, more than the whole configuration may
  // have in bytes. A long note thus passes its own bound and shows the limit on the total.
  const schema: BlockConfigSchema = {
    version: 1,
    type: "object",
    properties: {
      compact: { type: "boolean" },
      rows: { type: "integer", minimum: 1, maximum: 9 },
      look: { type: "string", enum: ["list", "grid"] },
      note: { type: "string", maxLength: 100_000 },
    },
    additionalProperties: false,
    required: ["look"],
  };

  it("gives an unchangeable copy", () => {
    // The value 9 is the maximum itself, so bounds are inclusive. The members compact and note are
    // left out, as look is the one that is required.
    const value = { look: "grid", rows: 9 };
    const result = validateMarkdownBlockConfig(schema, value);
    expect(result).toEqual({ ok: true, config: value });
    expect(result.ok && Object.isFrozen(result.config)).toBe(true);
  });

  // Each object inherits a member named constructor, so a plain lookup in the declared properties
  // would find one there. The row makes sure that it counts as undeclared. The title shows the
  // row's number, which keeps the long note out of the test's name.
  it.each([
    [[], "Markdown block config must be a plain scalar object."],
    [{ look: "list", extra: 1 }, "Markdown block config contains undeclared properties."],
    [{ look: "list", constructor: 1 }, "Markdown block config contains undeclared properties."],
    [{ rows: 1 }, 'Markdown block config is missing required property "look".'],
    [{ look: "list", compact: 1 }, 'Config property "compact" must be boolean.'],
    [{ look: "list", rows: 2.5 }, 'Config property "rows" is outside its numeric schema.'],
    [{ look: "list", rows: 10 }, 'Config property "rows" is outside its numeric schema.'],
    [{ look: { deep: true } }, 'Config property "look" is outside its string schema.'],
    [{ look: "list", note: "n".repeat(65_536) }, "Markdown block config exceeds the public byte limit."],
  ])("refuses others (%#)", (value, message) => {
    expect(validateMarkdownBlockConfig(schema, value)).toMatchObject({ ok: false, message });
  });
});
