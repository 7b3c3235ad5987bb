/*
 * Offers the templates for a note's type in a select and loads the one that is picked. Listing and
 * loading both start with `begin`, which drops the old resolution and numbers the run; a run that
 * finds a newer number, or a closed dialog, after waiting gives up without touching the state.
 * `showFor` lists first and then goes on to `resolve`, and `onChange` tells the owner when a run
 * starts and when a load has ended.
 */
import { buildElement } from "../../kit/build-element";
import type { QuickNoteOptions, TemplateAnswer } from "./new-note-request";

export interface TemplateResolutionState extends TemplateAnswer {
  readonly templateId: string;
}

/** What a template is looked for by. */
export interface TemplateSubject {
  readonly type: string;
  readonly typeChain: readonly string[];
  readonly title: string;
}

interface TemplateChoicePorts
  extends Pick<QuickNoteOptions, "listTemplates" | "loadTemplateForCreation" | "resolveTemplate"> {
  readonly subject: () => TemplateSubject;
  readonly isClosed: () => boolean;
  /** Something about the template is another than before. */
  readonly onChange: () => void;
}

/** The list of templates, and the one that was chosen. Answers for an earlier type or choice come too late. */
export class TemplateChoice {
  readonly element = buildElement("select", {
    class: "kit-input",
    "aria-label": "Template",
    onChange: () => {
      // Picking the empty option counts as a choice too: `id` becomes null, and a later `showFor`
      // keeps it null instead of taking the default of the new type.
      this.isChosen = true;
      this.id = this.element.value || null;
      void this.resolve();
    },
  });
  id: string | null = null;
  /** The person chose it, or chose to have none. */
  isChosen = false;
  isLoading = false;
  resolution: TemplateResolutionState | null = null;
  private loadedFor = "";
  private generation = 0;
  private onLoaded = () => {};

  constructor(private readonly ports: TemplateChoicePorts) {}

  /** Takes the template of another type, unless the person has chosen one. */
  async showFor(defaultId: string | null): Promise<void> {
    if (!this.isChosen) this.id = defaultId;
    const { listTemplates, subject } = this.ports;
    const isCurrent = this.begin();
    this.element.disabled = true;
    this.element.replaceChildren(optionOf("", listTemplates ? "Loading templates..." : "No template"));
    const { type, typeChain } = subject();
    const request = listTemplates?.({ targetType: type, targetTypes: typeChain });
    // A listing that fails, or a missing `listTemplates`, counts as an empty list, so the select
    // becomes usable again and a template that is already set is still loaded.
    const templates = (await request?.catch(() => [])) ?? [];
    if (!isCurrent()) return;
    this.element.replaceChildren(
      optionOf("", "No template"),
      ...templates.map(({ id, title }) => optionOf(id, title || "Untitled")),
    );
    // A select shows nothing for a value that none of its options has, so an id outside the list
    // gets an option of its own.
    if (this.id && !templates.some(({ id }) => id === this.id)) {
      this.element.append(optionOf(this.id, "Selected template unavailable"));
    }
    this.element.disabled = false;
    this.element.value = this.id ?? "";
    await this.resolve();
  }

  /** Waits for a template that is being read. It holds the note's title, which may have been typed since. */
  async followTitle(): Promise<void> {
    if (this.isLoading) {
      await new Promise<void>((resolve) => {
        this.onLoaded = resolve;
      });
    }
    // A template loaded while the title was “Plan” is loaded again once the title is “Plan B”;
    // with an unchanged title nothing happens.
    if (this.resolution?.status === "resolved" && this.loadedFor !== this.ports.subject().title) await this.resolve();
  }

  private async resolve(): Promise<void> {
    const isCurrent = this.begin();
    const { id: templateId } = this;
    if (templateId) {
      const subject = this.ports.subject();
      const answer = await this.load(templateId, subject).catch(() => null);
      if (!isCurrent()) return;
      const status = answer?.status ?? "missing";
      const message = status === "missing" ? `The selected template “${templateId}” is unavailable.` : undefined;
      // A message in the answer replaces the default one. The status is put last, so an answer
      // without one is stored as "missing".
      this.resolution = { templateId, message, ...answer, status };
      // This is the title that the request was made with, not the present one, so typing during
      // the load is noticed by `followTitle`.
      this.loadedFor = subject.title;
    }
    this.isLoading = false;
    this.ports.onChange();
    this.onLoaded();
  }

  private begin(): () => boolean {
    const generation = ++this.generation;
    this.resolution = null;
    // With an id set, this is already true while the list is fetched, so `followTitle` waits for
    // the listing as well as the load.
    this.isLoading = this.id !== null;
    this.ports.onChange();
    return () => generation === this.generation && !this.ports.isClosed();
  }

  private async load(templateId: string, { title, typeChain }: TemplateSubject): Promise<TemplateAnswer | null> {
    const { loadTemplateForCreation, resolveTemplate } = this.ports;
    if (loadTemplateForCreation) {
      return loadTemplateForCreation({ templateId, title, typeChain, targetTypes: typeChain });
    }
    const template = await resolveTemplate?.(templateId, { title });
    return template ? { status: "resolved", template, targetType: template.targetType } : null;
  }
}

function optionOf(value: string, text: string): HTMLElement {
  return buildElement("option", { value, text });
}
