/*
 * Builds the designer step that decides what happens to rows without a note: whether a new one is
 * made, in which folder, under which title and from which template. The fields write straight into
 * the draft's create part, clear their own error and refresh the hints beside them. Choices that
 * change which fields are shown ask the state for a full redraw. applyTemplate copies a template's
 * body and properties into the draft, so the draft holds its own version of them.
 */
import { failureMessage } from "../../../shared/error-message";
import { isInFolder } from "../../../shared/fs/paths";
import { cloneJson } from "../../../shared/json/values";
import { othersIn } from "../../../ui/editor/kit/agree-to-carry";
import { isOfNote, parseTemplate, renderTemplate, templateColumns } from "../../../ui/import/preview/template";
import { MAX_IMPORT_CREATE_TITLE_CODE_UNITS } from "../../../ui/import/routines/limits";
import { isTitleIdentity } from "../../../ui/import/routines/names";
import type { TabularValue } from "../../../ui/import/tables/values";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton, createSelect } from "../../../ui/kit/controls";
import { createTemplates } from "../../../ui/note-actions/templates";
import { createFolderInput } from "../../../ui/shell/settings/folder-input";
import { isSameName } from "../draft/draft";
import { createCheck, createDraftField, createTextInput } from "./fields";
import type { DesignerState } from "./state";

/** What becomes of rows that no note belongs to. */
export function createCreationStep(state: DesignerState): HTMLElement {
  const { create, scope } = state.draft;
  const step = buildElement("div", { class: "import-step" }, [
    createCheck(
      "Create a new note when no note has this identity",
      create.enabled,
      (isEnabled) => {
        create.enabled = isEnabled;
        // Where the next import looks for them.
        if (isEnabled && create.folder === "" && scope.kind === "folder") create.folder = scope.folder;
        // The redraw builds this step anew, which makes the fields below appear or vanish.
        state.draw();
      },
      { "data-field": "create-enabled" },
    ),
  ]);
  if (!create.enabled) {
    step.append(
      buildElement("p", {
        class: "kit-field-hint",
        text: "Rows without a note are left alone, and the preview says so.",
      }),
    );
    return step;
  }
  step.append(createFolder(state), createTitle(state), createTemplate(state));
  return step;
}

function createFolder(state: DesignerState): HTMLElement {
  const { create, scope } = state.draft;
  // The callback uses warn, a constant defined further down, so it must not run before
  // createFolder has got past that definition.
  const folder = createFolderInput(state.data, create.folder, "Sales/Prospects", (path) => {
    create.folder = path;
    state.clearError("createFolder");
    warn();
  });
  const warning = buildElement("p", { class: "import-warning", role: "status" });
  const readers = buildElement("p", { class: "kit-field-hint", role: "status" });
  const warn = () => {
    // This isn't awaited: the warning below appears at once, and the line about readers follows
    // when its answers are in.
    void tellReaders(state, create.folder, readers);
    // An empty folder on either side gives no warning. With a scope of "Sales", "Archive" is
    // outside and warns, whereas "Sales/Prospects" is inside.
    const isOutside =
      scope.kind === "folder" &&
      scope.folder !== "" &&
      create.folder !== "" &&
      !isInFolder(create.folder, scope.folder);
    warning.textContent = isOutside
      ? `The next import would not find these notes: it only looks in “${scope.folder}”.`
      : "";
  };
  warn();
  const field = createDraftField(state, "Destination folder", folder, {
    hint: "Start typing to find an existing vault folder for brand-new notes.",
    error: "createFolder",
  });
  field.append(warning, readers);
  return field;
}

/** Says who else gets the notes that a routine puts into a folder. */
async function tellReaders({ data, draft }: DesignerState, folder: string, line: HTMLElement): Promise<void> {
  const [others, { table, template }] = await Promise.all([othersIn(data, folder), data.findPrivateImportParts(draft)]);
  // Somebody may have typed on.
  if (draft.create.folder !== folder) return;
  // Privacy comes first: if the table or the template is private, the others who share the folder
  // aren't named. If both are private, the table is given as the reason. With neither and no
  // others, the line is emptied, which removes what an earlier folder had put there.
  if (table || template) line.textContent = `These notes are private, like the ${table ? "table" : "template"}.`;
  else line.textContent = others ? `These notes also go to ${others}.` : "";
}

function createTitle(state: DesignerState): HTMLElement {
  const { draft, sample } = state;
  const { create, headers, identity } = draft;
  // Here the title is the identity, so it has to come from the source column unchanged. A template
  // field would let somebody break the match, so a sentence takes its place.
  if (isTitleIdentity(identity)) {
    const text = `New notes get their titles from “${identity.sourceField}”, by which the next import finds them.`;
    return buildElement("p", { class: "kit-field-hint", text });
  }
  const example = buildElement("p", { class: "kit-field-hint", role: "status" });
  const input = createTextInput(
    create.titleTemplate,
    (value) => {
      create.titleTemplate = value;
      state.clearError("titleTemplate");
      showExample();
    },
    { placeholder: "{{Company}} — {{prospectID}}", "data-field": "title-template" },
  );
  const columns = buildElement(
    "div",
    { class: "import-columns", role: "group", "aria-label": "Insert a column" },
    headers.map((header) =>
      createButton({
        label: header,
        small: true,
        kind: "quiet",
        onClick: () => {
          // The column replaces the selected text or goes in at the caret, and at the end if the
          // input reports no selection. With "A - ", the caret at 4 and the column Name, the
          // result is "A - {{Name}}" with the caret at 12.
          const { selectionStart, selectionEnd, value } = input;
          input.setRangeText(`{{${header}}}`, selectionStart ?? value.length, selectionEnd ?? value.length, "end");
          // setRangeText fires no event, so one is sent by hand to have the change treated like
          // typing. It bubbles so that listeners further up, such as the designer's on its
          // container, notice the edit too.
          input.dispatchEvent(new Event("input", { bubbles: true }));
          input.focus();
        },
      }),
    ),
  );
  const showExample = () => {
    const table = sample.inspection?.table;
    // The row at index 0 is passed over and the example is made from the one after it. Without
    // such a row there is no title to show, and the text below invites a press on a column
    // instead.
    const row = table?.rows[1];
    // A row may be shorter than the headers; the cells it lacks count as empty text.
    const fields = Object.fromEntries(table?.headers.map((header, index) => [header, row?.[index] ?? ""]) ?? []);
    // The names are checked against the draft's headers and not the sample's, and the first
    // unknown one is reported.
    const unknown = templateColumns(create.titleTemplate).find((column) => !headers.includes(column));
    const title = row ? renderTemplate(create.titleTemplate, fields, MAX_IMPORT_CREATE_TITLE_CODE_UNITS) : null;
    // A title must have some visible text and neither control characters nor slashes: "Q1/Q2" and
    // a title of spaces are both refused, as is a null from renderTemplate.
    const isTitle = title !== null && title.trim() !== "" && !/[\u0000-\u001f\u007f/\\]/.test(title);
    // The most basic problem is told first: broken braces, then an unknown column, then a missing
    // sample row. A title is judged only when none of these applies.
    if (parseTemplate(create.titleTemplate) === null) example.textContent = "A column stands between {{ and }}.";
    else if (unknown !== undefined) example.textContent = `The table has no column “${unknown}”.`;
    else if (!row) example.textContent = "Press a column to put its value into the title.";
    else example.textContent = isTitle ? `The first one is called “${title}”.` : `“${title ?? ""}” can't be a title.`;
  };
  showExample();
  const field = createDraftField(state, "Title template", input, { error: "titleTemplate" });
  field.append(columns, example);
  return field;
}

function createTemplate(state: DesignerState): HTMLElement {
  const { draft, references } = state;
  const { templateId, omittedTemplateProperties: omitted } = draft.create;
  const templates = references?.templates ?? [];
  // A template id that isn't among the known templates gets a choice of its own, so the select can
  // still show that something is set.
  const isMissing = templateId !== null && !templates.some(({ id }) => id === templateId);
  const select = createSelect({
    choices: [
      ["", "No template"],
      ...(isMissing ? [[templateId, "(missing template — choose another)"] as const] : []),
      ...templates.map(({ id, title, targetType }) => {
        const isForOthers = targetType !== undefined && targetType !== "note";
        return [id, isForOthers ? `${title} (for ${targetType})` : title] as const;
      }),
    ],
    value: templateId ?? "",
    attributes: { "data-field": "create-template" },
    onChoose: async (id) => {
      // The select is locked while the template loads, so a second choice can't overtake the
      // first. The redraw at the end replaces it with a fresh one.
      select.disabled = true;
      state.clearError("templateFile");
      // The "No template" choice has an empty value, which becomes the null that applyTemplate
      // expects.
      const problem = await applyTemplate(state, id || null);
      if (problem !== null) state.setError("templateFile", problem);
      state.draw();
    },
  });
  return createDraftField(state, "Template file (optional)", select, {
    hint:
      omitted.length > 0
        ? `New notes begin like it, but without ${omitted.join(", ")}. Later changes to the template don't count here.`
        : "Its body and writable default properties are captured when the routine is saved.",
    error: "templateFile",
  });
}

/** Takes over what new notes get from a template. Gives the reason when that can't be done; then all stays as it was. */
export async function applyTemplate(state: DesignerState, templateId: string | null): Promise<string | null> {
  const { draft, data, references } = state;
  const { create, identity, headers } = draft;
  if (templateId === null) {
    // Without a template its body, defaults and list of omissions must go as well, or new notes
    // would still be made from the previous one.
    Object.assign(create, { templateId, bodyTemplate: "", defaults: {}, omittedTemplateProperties: [] });
    return null;
  }
  try {
    const template = await createTemplates(data).loadTemplate(templateId);
    // The cursor mark is taken out before parsing, as it would otherwise be read as a column. A
    // template that didn't load also leaves parts falsy, so the two checks below must keep their
    // order to give the right reason.
    const parts = template && parseTemplate(template.body.replace("{{cursor}}", ""));
    if (!template) return "The selected template could not be loaded.";
    if (!parts) return "This template can't be used: in its text, “{{” and “}}” don't belong together.";
    // What the table has no column for may be of the note, such as the date on which an import makes it.
    const body = parts.map((part) => {
      if (typeof part === "string") return part;
      // The leading space marks a value that comes from the note. If the table has no column
      // "date", "{{date}}" becomes "{{ date}}"; if it has one, the column wins and the text stays
      // as it is.
      const ofNote = ` ${part.column.trim()}`;
      return `{{${!headers.includes(part.column) && isOfNote(ofNote) ? ofNote : part.column}}}`;
    });
    const defaults: Record<string, TabularValue> = {};
    // Notes made of a private template are private anyway.
    const omitted: string[] = [];
    for (const [key, value] of Object.entries(template.frontmatter)) {
      // A property counts as writable only if the catalogue lists it so. Before the reference data
      // has arrived nothing does, and the properties end up among the omitted ones.
      const isWritable = references?.catalogue.definitions.some(({ id, writable }) => id === key && writable);
      // The identity property can't be a default: a value shared by all new notes would not tell
      // them apart.
      if (isWritable && !isSameName(key, identity.property) && value !== undefined) {
        // The clone keeps the draft from sharing nested lists or objects with the loaded template.
        defaults[key] = cloneJson(value) as TabularValue;
      } else if (key !== "private") omitted.push(key);
    }
    // The draft is changed in this one step after everything has succeeded, so an early return or
    // an exception above leaves the former template in force.
    Object.assign(create, { templateId, bodyTemplate: body.join(""), defaults, omittedTemplateProperties: omitted });
    return null;
  } catch (error) {
    return failureMessage("The selected template could not be loaded.", error);
  }
}
