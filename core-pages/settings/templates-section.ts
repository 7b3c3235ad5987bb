/*
 * Fills the template settings and explains templates in a popover. The templates are read first;
 * then a row is built for each feature that is present, and the panel is filled in one step. Each
 * select writes its own setting when it changes. The help is tracked for the whole module, so
 * opening it at one button closes the one that stands at another.
 */
import { buildElement } from "../../ui/kit/build-element";
import { openPopover, type PopoverHandle } from "../../ui/kit/popover";
import { createSettingsRow, createSettingsSection, createSettingsSelect } from "../../ui/kit/settings/controls";
import { shellCommands } from "../../ui/shell/commands";
import { lastingKeyOf } from "../../ui/shell/workspace-vault";
import type { SettingsPagePorts } from "./tab";
import { listVaultTemplates, templateSelectOptions } from "./template-options";
import { readSetting, writeSetting } from "./values";

/** How templates work, and which ones the quick ways to write use. */
export async function fillTemplatesSection(panel: HTMLElement, page: SettingsPagePorts): Promise<void> {
  // A failed reading gives an empty list, so the selects still appear and can be set to none.
  const templates = await listVaultTemplates(page.data);
  // False without a vault, too, so Quick Capture is then disabled like in a vault that isn't
  // personal.
  const isPersonal = page.data?.workspacePolicy.kind === "personal";
  // Builds the select for one setting: `quickCapture` is kept at `templates.quickCapture`. The
  // target type only affects the labels, so templates for other types can be chosen as well.
  const choice = (key: string, targetType: string) => {
    const path = `templates.${key}`;
    const current = readSetting<string | null>(path);
    const options = templateSelectOptions(current, templates, targetType);
    return createSettingsSelect(options, current ?? "", async (id) => {
      // The option for none has an empty value and is stored as null, which `current ?? ""` turns
      // back into that option.
      writeSetting(path, id ? await lastingKeyOf(page.data, id) : null);
    });
  };
  const rows: HTMLElement[] = [];
  if (page.hasPage("journal")) {
    rows.push(
      createSettingsRow(
        "Today journal footer",
        "Rendered below today’s journal without being saved in the journal file",
        choice("todayJournalFooter", "journal"),
        { id: "journal-footer-template", keywords: "daily note template" },
      ),
    );
  }
  if (shellCommands.get("quick-capture")) {
    const select = choice("quickCapture", "note");
    // Disabled rather than left out, so that the description can tell why it can't be used here.
    select.disabled = !isPersonal;
    const description = isPersonal
      ? "Applied to personal Quick Capture notes. The captured thought is inserted at {{cursor}} or appended."
      : "Quick Capture is available only in a personal vault.";
    rows.push(
      createSettingsRow("Quick Capture note", description, select, {
        id: "quick-capture-template",
        keywords: "inbox template",
      }),
    );
  }
  // Inside this function the name means the button. It hides the module's `help`, which holds the
  // open popover.
  const help = buildElement("button", {
    type: "button",
    class: "settings-help-btn kit-icon-button",
    title: "How templates work",
    "aria-label": "How templates work",
    text: "?",
    onClick: (event) => {
      event.stopPropagation();
      showTemplateSyntaxHelp(help);
    },
  });
  const about = createSettingsRow(
    "About templates",
    "Any note with template set to true is reusable. Click the help button for syntax and placeholders.",
    help,
    { id: "templates", keywords: "snippet boilerplate placeholder date title cursor" },
  );
  // Replaces whatever the panel held, so filling it again doesn't double the sections. Without any
  // capture row the second section is left out instead of standing there empty.
  panel.replaceChildren(
    createSettingsSection("Templates", about),
    ...(rows.length > 0 ? [createSettingsSection("Capture templates", ...rows)] : []),
  );
}

/**
 * The popover opened last and its button. It may have been closed by other means since, so
 * `isClosed` has to be asked before relying on it.
 */
let help: { readonly trigger: HTMLElement; readonly popover: PopoverHandle } | null = null;

/** Explains templates beside a button; a second press closes it. */
function showTemplateSyntaxHelp(trigger: HTMLElement): void {
  // Three cases: open at this button, it closes and that is all; open at another, it closes and a
  // new one opens here; already closed, a new one opens.
  const before = help;
  help = null;
  if (before && !before.popover.isClosed()) {
    before.popover.close();
    if (before.trigger === trigger) return;
  }
  const code = (text: string) => buildElement("code", { text });
  const table = (rows: readonly (readonly [string, string])[]) =>
    buildElement(
      "table",
      { class: "settings-help-table" },
      buildElement(
        "tbody",
        null,
        rows.map(([token, text]) =>
          buildElement("tr", null, buildElement("th", { scope: "row" }, code(token)), buildElement("td", { text })),
        ),
      ),
    );
  const close = buildElement("button", {
    type: "button",
    class: "kit-icon-button kit-glyph settings-help-close",
    title: "Close",
    "aria-label": "Close help",
    text: "×",
    // `popover` is assigned below, which is early enough because this runs only on a click.
    onClick: () => popover.close(),
  });
  const popover = openPopover(
    { anchor: trigger, label: "Templates", class: "settings-template-help", align: "end" },
    close,
    buildElement("h3", { text: "Templates" }),
    buildElement(
      "p",
      null,
      "A note becomes a template when its ",
      code("template"),
      " property is ",
      code("true"),
      ". Add the property in the note’s properties.",
    ),
    buildElement("h4", { text: "target-type" }),
    buildElement("p", { text: "This optional property decides where the template is offered:" }),
    table([
      ["target-type: note", "new regular notes"],
      ["target-type: task", "new tasks"],
      ["target-type: journal", "new daily journal entries"],
      ["(unset)", "everywhere"],
    ]),
    buildElement("h4", { text: "Placeholders" }),
    buildElement("p", {
      text: "Replaced when the template is used. FORMAT is written like a date format of your own in Settings.",
    }),
    table([
      ["{{title}}", "the title of the new note"],
      ["{{date}}", "today, as YYYY-MM-DD"],
      ["{{date:FORMAT}}", "today in your format; {{date:dddd}} is the weekday"],
      ["{{time}}", "the time, as HH:mm"],
      ["{{time:FORMAT}}", "the time in your format"],
      ["{{cursor}}", "nothing: the caret lands here"],
    ]),
    buildElement("h4", { text: "Property merge" }),
    buildElement("p", {
      text: "Tags, priority, status and custom properties of the template fill what the note lacks. A value that the note has is never replaced, and id, title, created and updated are left out. The template's type is taken over as it is.",
    }),
    buildElement("h4", { text: "Where templates are used" }),
    table([
      ["Slash command", "type /template in a note to insert one at the caret"],
      ["Types", "each type can have a template for its new notes"],
      ["Search blocks", "each can name a template for notes made in it"],
    ]),
  );
  // Puts the keyboard inside the popover, on the button that closes it.
  close.focus();
  help = { trigger, popover };
}
