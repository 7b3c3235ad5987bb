/*
 * Follows a new note from the text of a template to the file that gets written. It first fills
 * placeholders, then lists and applies templates from a small fake vault, then plans fields,
 * folder and validity from several sources, and at last creates the note itself. The creation of
 * tasks runs against mocks, so that the exact arguments can be checked. The last test opens a test
 * vault and reads back the Markdown, because the text of a header can only be compared there.
 * Across the stages the same rule is tested: what is nearer to the person wins over what is more
 * general.
 */
import { describe, expect, it, vi } from "vitest";
import type { NoteTypeDefinitions } from "../note/types/note-type";
import { expandTemplatePlaceholders } from "../records/note-actions/placeholders";
import { openTestVault } from "../vault/data-layer/test-vault";
import { createRequestedNote, type NoteCreationData } from "./create-note";
import { type NewNoteInput, planNewNote, resolveNewNoteFolder } from "./new-note-plan";
import { createTemplates, type NoteTemplates, type TemplateData } from "./templates";

/**
 * Months count from 0, so this is 5 March 2026. Day, hour and minute have one digit each, which
 * shows whether they are padded: 9:07 has to become 09:07.
 */
const now = new Date(2026, 2, 5, 9, 7, 3);

// Spaces within a format belong to the result: “YYYY ” and “ MM” give 2026 and 03 with two spaces
// between them. Spaces around a plain name are ignored, but a name in another case or with a space
// before its colon is no placeholder and stays as written. A colon without a format gives the
// usual date.
it.each([
  ["{{date}} {{time}}", "2026-03-05 09:07"],
  ["{{date:dddd, D MMMM YYYY}}", "Thursday, 5 March 2026"],
  ["{{date:ddd D MMM YY}}", "Thu 5 Mar 26"],
  ["{{date:YYYY }}{{date: MM}}", "2026  03"],
  ["{{ title }} {{Title}} {{date :YYYY}} {{date:}}", "Plan {{Title}} {{date :YYYY}} 2026-03-05"],
])("fills the placeholders of %s", (text, expected) => {
  expect(expandTemplatePlaceholders(text, { title: "Plan", now })).toBe(expected);
});

describe("templates", () => {
  // The flag of “text” is the string "true" and not the boolean, so it doesn't count as a
  // template. “any” and “letter” name no target type and therefore fit every type.
  const notes = {
    meeting: {
      title: "Meeting",
      content: "# {{title}}\n{{cursor}} and {{cursor}}",
      frontmatter: { id: "meeting", title: "Meeting", type: "meeting", status: null, tags: ["work"] },
      customProperties: { template: true, "target-type": "meeting", room: "{{title}} room" },
    },
    any: { title: "Any", content: "", frontmatter: { type: "note" }, customProperties: { template: true } },
    text: { title: "Text", content: "", frontmatter: {}, customProperties: { template: "true" } },
    letter: { title: "Letter", content: "Dear\r\n{{cursor}}", frontmatter: {}, customProperties: { template: true } },
  };
  const data: TemplateData = {
    listFiles: () => Object.entries(notes).map(([id, { customProperties }]) => ({ id, custom: customProperties })),
    // An unknown id gives null, which is how a template that is gone looks to the code under test.
    get: async (id) => notes[id as keyof typeof notes] ?? null,
    // Hands the text back as it is, so this fake fills no placeholders: what the results below
    // have filled was filled by the templates' own code.
    textForNew: async (text) => ({ text, fields: {} }),
  };
  const templates = createTemplates(data);

  it("lists those that fit, also files of other programs", async () => {
    // Without types the filter itself is undefined. An empty array is truthy and still reaches the
    // function as a filter.
    const titles = async (types?: string[]) =>
      (await templates.listTemplates(types && { targetTypes: types })).map(({ title }) => title);
    // The order is that of the titles, not that of the fixture, where “meeting” comes first.
    expect(await titles()).toEqual(["Any", "Letter", "Meeting"]);
    expect(await titles(["note", "meeting"])).toEqual(["Any", "Letter", "Meeting"]);
    // A filter without types leaves only the templates that are for no type in particular.
    expect(await titles([])).toEqual(["Any", "Letter"]);
  });

  it("gives a new note text, caret and fields, and nothing of the template's own", async () => {
    // The note's own title and type stay, and its tags come before those of the template. The room
    // is filled with the new title, while the id and the two properties that make the file a
    // template are left behind.
    const applied = await templates.resolveAndApply({
      templateId: "meeting",
      existingFields: { title: "Monday", type: "meeting", status: "", tags: ["mine"] },
    });
    // The caret stands where the first cursor mark was: “# Monday” has 8 characters and the line
    // end is the ninth, so the offset is 9. A second mark is left in the text.
    expect(applied).toEqual({
      applied: true,
      fields: { title: "Monday", type: "meeting", status: "", tags: ["mine", "work"], room: "Monday room" },
      body: "# Monday\n and {{cursor}}",
      cursorOffset: 9,
    });
    // Other programs end lines with two signs, of which the caret knows one.
    expect(await templates.resolveAndApply({ templateId: "letter" })).toMatchObject({
      body: "Dear\n",
      cursorOffset: 5,
    });
  });

  it("leaves a note alone whose template is gone", async () => {
    const existingFields = { title: "Monday" };
    expect(await templates.resolveAndApply({ templateId: "gone", existingFields })).toMatchObject({
      applied: false,
      fields: existingFields,
    });
    // The file exists, but without a boolean flag it is treated like one that is missing. The
    // message can name it only by its id.
    expect(await templates.resolveTemplateForType({ templateId: "text" })).toMatchObject({
      status: "missing",
      message: "The selected template “text” is unavailable.",
    });
  });
});

describe("planning a note", () => {
  const definitions: NoteTypeDefinitions = {
    meeting: { label: "Meeting", folder: "meetings", template: "usual", properties: [{ key: "people", create: true }] },
  };
  // The type asks for the template “usual”, yet none is handed over here. Tests that add nothing
  // therefore plan with a missing template.
  const input: NewNoteInput = {
    selectedType: "meeting",
    title: "Monday",
    definitions,
    propertyDefinitions: { people: { type: "number", defaultValue: 2 } },
  };
  // The "4" is text on purpose: the property is a number, so the plan has to convert it.
  const template = { id: "usual", body: "Agenda", frontmatter: { people: "4", title: "Usual", tags: ["work"] } };

  it("lets the person's values win over the view's, the template's and the defaults", () => {
    // For people the template's 4 beats the default of 2, and the provenance says so. The typed
    // title beats “Usual”, and the view's tags come before the template's.
    const plan = planNewNote({ ...input, template, baseDefaults: { tags: ["new"] } });
    expect(plan).toMatchObject({
      fields: { title: "Monday", type: "meeting", people: 4, tags: ["new", "work"] },
      provenance: { people: "template" },
      folder: "meetings",
      body: "Agenda",
      valid: true,
    });
    // The view's 5 beats the template's 4, and the person's 6 beats both. A title among the edits
    // changes nothing, because the title of the input has the last word.
    const query = { noteType: "meeting", values: { people: 5 } };
    expect(planNewNote({ ...input, template, queryDefaults: query }).fields["people"]).toBe(5);
    const edited = planNewNote({ ...input, template, queryDefaults: query, userEdits: { people: 6, title: "No" } });
    expect(edited.fields).toMatchObject({ people: 6, title: "Monday" });
  });

  // Each row changes the input above and names the part of the plan that matters. A templateId of
  // null means that no template is wanted, while leaving it out falls back on that of the type. An
  // incompatible template gives no body until the person decides to use it anyway. A view of
  // another type blocks the plan until that is confirmed, and then leaves only a notice.
  it.each<[string, Partial<NewNoteInput>, object]>([
    ["no template was chosen", { templateId: null }, { templateStatus: "none", valid: true }],
    ["the type's template is gone", {}, { templateStatus: "missing", valid: false, requiresDecision: true }],
    ["one goes on without", { templateDecision: "none" }, { templateStatus: "none", valid: true }],
    [
      "it is for tasks",
      { template: { ...template, targetType: "task" } },
      { templateStatus: "incompatible", body: "", valid: false },
    ],
    [
      "it is used anyway",
      { template: { ...template, targetType: "task" }, templateDecision: "use-anyway" },
      { templateStatus: "resolved", body: "Agenda", valid: true },
    ],
    ["the view shows tasks", { templateId: null, queryDefaults: { noteType: "task" } }, { valid: false }],
    [
      "the type was confirmed",
      { templateId: null, queryDefaults: { noteType: "task" }, confirmTypeMismatch: true },
      { valid: true, diagnostics: [{ severity: "info" }] },
    ],
    ["a value is wrong", { templateId: null, userEdits: { people: "many" } }, { valid: false }],
  ])("when %s", (_, more, expected) => {
    expect(planNewNote({ ...input, ...more })).toMatchObject(expected);
  });

  // A null is an answer, too: it picks the general folder and ends the search. So the type
  // resolved with null gives “all”, although typeFolder offers “b”. Only a source that is left out
  // passes the question on.
  it.each([
    [{ dialogFolder: "", resolvedType: { folder: "a" } }, "", "dialog"],
    [{ dialogFolder: null, resolvedType: { folder: "a" } }, "all", "dialog"],
    [{ viewNewRowSubdir: "", resolvedType: { folder: "a" } }, "", "view"],
    [{ resolvedType: { folder: null }, typeFolder: "b" }, "all", "general"],
    [{ typeFolder: "b" }, "b", "type"],
  ])("finds the folder for %o", (sources, folder, source) => {
    expect(resolveNewNoteFolder({ ...sources, generalNoteFolder: "all" })).toMatchObject({ folder, source });
  });
});

it.each([
  ["the template's", { priority: "high" }, {}, "high"],
  ["the person's", { priority: "high" }, { priority: "low" }, "low"],
  ["that of the view it is made from", {}, { extraFields: { priority: "low" } }, "low"],
  ["the usual one", {}, {}, "medium"],
])("makes a new task one to do, with a priority: %s", async (_, templateFields, chosen, expected) => {
  const create = vi.fn(async () => "new-id");
  const data = {
    create,
    createDrawing: vi.fn(),
    putCanvas: vi.fn(),
    carryBlocks: vi.fn(),
  } as unknown as NoteCreationData;
  const templates = {
    // Existing fields win over those of the template. A default priority must therefore not be
    // among them: “medium” would come back in place of the template's “high” in the first row.
    resolveAndApply: async ({ existingFields = {} }: { existingFields?: object }) => ({
      status: "resolved",
      fields: { ...templateFields, ...existingFields },
      body: "",
      cursorOffset: null,
    }),
  } as unknown as Pick<NoteTemplates, "resolveAndApply">;
  const request = { title: "Call", type: "task", subdir: "", templateId: "t", insertLink: false, ...chosen };
  await createRequestedNote(data, templates, request);
  // The type is handed over as an argument of its own and is not repeated among the fields.
  const fields = { status: "todo", priority: expected, title: "Call" };
  expect(create).toHaveBeenCalledWith("task", fields, "", "", undefined, {});
});

it("begins a note with the header of its template, as it is written there", async () => {
  // A comment, a map in braces and odd spaces in a list would hardly survive being parsed and
  // written anew, so they show that the header is copied as text.
  const header = "mood:  # good, bad\nmenu:\n  main: {weight: 10}\ntags: [ 'a' ]";
  const { data, text } = await openTestVault({
    "Meeting.md": `---\nid: t\ntitle: Meeting\ncreated: 2020-01-01\ntemplate: yes\n${header}\n---\nText`,
  });
  const request = { title: "Monday", type: "note", subdir: "", templateId: "t", insertLink: false };
  await createRequestedNote(data, createTemplates(data), request);
  const written = (await text("Monday.md"))!;
  // The lookahead refuses a date that begins with 2020-, which is the template's own, so the note
  // must have got a new one.
  expect(written).toMatch(/^---\nid: \S+\ntitle: Monday\ncreated: 20(?!20-)\S+\nupdated: \S+\n/);
  expect(written.endsWith(`\n${header}\n---\nText`)).toBe(true);
  await data.shutdown();
});
