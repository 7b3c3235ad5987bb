import { failureMessage } from "../../../shared/error-message";
import { jsonEqual } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import { whenReleased } from "../../kit/pressed";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../../kit/settings/controls";
import { keepSettingField } from "../../note-session/half-typed-field";
import type { SettingsDeclaration } from "../../records/plugin-api/settings";
import type { JsonValue } from "../../records/plugin-api/shapes";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { StorageSession } from "../contracts/sessions";
import { SecretRow, type SecretRowPorts } from "./secret-row";
import { createSettingControl, type ValueSetting } from "./setting-control";

type SettingValues = StorageSession["settings"];

export interface SettingsFormOptions extends Omit<SecretRowPorts, "signal"> {
  readonly data: VaultDataLayer | null;
  readonly declaration: SettingsDeclaration;
  openValues(): SettingValues;
  /** Ends the form. What is typed by then is stored. */
  readonly signal: AbortSignal;
}

/** The settings that a plug-in declares, which follow their values. */
export function createSettingsForm({ data, declaration, openValues, signal, ...secretPorts }: SettingsFormOptions): {
  readonly element: HTMLElement;
  /** Settles when every setting shows its value. */
  readonly ready: Promise<unknown>;
} {
  const element = buildElement("div", { class: "plugin-settings" }, buildElement("h3", { text: "Plugin settings" }));
  const rows: (SettingRow | SecretRow)[] = [];
  try {
    const values = openValues();
    for (const { id, title, fields } of declaration.sections) {
      const content = fields.flatMap((field) => {
        const row =
          field.type === "secret"
            ? new SecretRow(field, { ...secretPorts, signal })
            : new SettingRow(data, field, values, secretPorts.pluginId, signal);
        rows.push(row);
        return row.elements;
      });
      const section = createSettingsSection(title, ...content);
      section.dataset["section"] = id;
      element.append(section);
    }
    const subscription = values.subscribe((keys) => {
      for (const row of rows) if (keys.includes(row.key)) void row.load();
    });
    signal.addEventListener("abort", () => subscription.dispose());
  } catch (error) {
    const status = createSettingsStatus();
    status.textContent = failureMessage("The settings of this plugin are unavailable.", error);
    element.append(status);
  }
  return { element, ready: Promise.all(rows.map((row) => row.load())) };
}

/** Controls in which somebody types keep what was refused, so that it can be mended. */
const TYPED: readonly string[] = ["text", "textarea", "number", "url", "folder"];

/** One setting, with what is wrong with it below. */
class SettingRow {
  readonly key: string;
  private readonly status = createSettingsStatus();
  private row: HTMLElement;
  /** The value that the control was made for, or stored last. */
  private shown: JsonValue | null = null;
  private isTyping = false;
  private saves = 0;
  private isKept = false;

  constructor(
    private readonly data: VaultDataLayer | null,
    private readonly field: ValueSetting,
    private readonly values: SettingValues,
    private readonly pluginId: string,
    private readonly signal: AbortSignal,
  ) {
    this.key = field.key;
    this.status.classList.add("plugin-setting-problem");
    this.row = this.createRow(null);
    signal.addEventListener("abort", () => this.commit());
  }

  get elements(): readonly HTMLElement[] {
    return [this.row, this.status];
  }

  async load(): Promise<void> {
    try {
      await whenReleased(document.documentElement);
      const value = await this.values.get(this.key);
      if (this.signal.aborted || this.isTyping) return;
      if (!jsonEqual(value, this.shown)) this.show(value);
      this.keepTyped();
      this.status.textContent = "";
    } catch (error) {
      this.status.textContent = failureMessage("This setting could not be loaded.", error);
    }
  }

  private show(value: JsonValue | null): void {
    const hadFocus = this.row.contains(document.activeElement);
    const row = this.createRow(value);
    this.row.replaceWith(row);
    this.row = row;
    this.isKept = false;
    this.shown = value;
    if (hadFocus) row.querySelector<HTMLElement>("input:not([readonly]), select, textarea, button")?.focus();
  }

  private createRow(value: JsonValue | null): HTMLElement {
    const { data, field } = this;
    const control = createSettingControl(data, field, value, (next) => void this.save(next));
    const row = createSettingsRow(field.title, field.description ?? "", control);
    row.addEventListener("input", () => {
      this.isTyping = TYPED.includes(field.type);
    });
    // Whoever has typed the old words again has changed nothing, and of that no field says a word.
    row.addEventListener("focusout", ({ relatedTarget }) => {
      if (!this.isTyping || (relatedTarget instanceof Node && row.contains(relatedTarget))) return;
      this.isTyping = false;
      void this.load();
    });
    return row;
  }

  /** Texts are stored when their field is left. */
  private keepTyped(): void {
    const { type } = this.field;
    const field = this.row.querySelector<HTMLInputElement | HTMLTextAreaElement>("input, textarea");
    if (this.isKept || !field || (type !== "text" && type !== "textarea")) return;
    this.isKept = true;
    keepSettingField(field, { at: `plugin-setting/${this.pluginId}/${this.key}` });
    // What stands there again is nobody's entry yet.
    this.isTyping = false;
  }

  /** Stores what is still being typed, as leaving the field would. */
  private commit(): void {
    if (this.isTyping) this.row.querySelector("input, textarea")?.dispatchEvent(new Event("change"));
  }

  private async save(value: JsonValue | null): Promise<void> {
    this.isTyping = false;
    this.saves += 1;
    const turn = this.saves;
    const problem = await this.store(value);
    // Whoever leaves the field by a press means what stands under the mouse, which this line would move.
    await whenReleased(document.documentElement);
    // Of several in a row, the last one tells.
    if (turn !== this.saves || this.signal.aborted) return;
    this.status.textContent = problem ?? "";
    if (problem === null) {
      this.shown = value;
      await this.load();
    } else if (!TYPED.includes(this.field.type)) this.show(this.shown);
  }

  /** Gives what is wrong. */
  private async store(value: JsonValue | null): Promise<string | null> {
    const { key, values } = this;
    const { required, title } = this.field;
    if (required && (value === null || value === "")) return `${title} can’t be empty.`;
    try {
      await (value === null ? values.delete(key) : values.set(key, value));
      return null;
    } catch (error) {
      return failureMessage("This setting could not be saved.", error);
    }
  }
}
