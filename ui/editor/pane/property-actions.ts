/*
 * Carries a person's choices about a note's properties through to its data and then brings the
 * panel in line. Adding, removing and editing go to an action from the options if one is given,
 * and otherwise to the flows for properties. Those flows change the panel's value objects
 * themselves, then call back to have it refreshed. A new type runs through one controller, created
 * with the class and ended by destroy. Most failures end in a toast or notice, but a repeat rule
 * that can't be stored rejects to the caller.
 */
import { messageOf } from "../../../shared/error-message";
import { keepTyping, openWhenLoaded } from "../../kit/keep-typing";
import type { FrontmatterValue } from "../../note/text/records";
import { BY_HAND } from "../../vault/index/changed-by";
import type { PropertyDialogRequest } from "../properties/contracts";
import { showRecurrenceDialog } from "../properties/repeat-dialog";
import type { EditorPaneOptions } from "./contracts";
import { patchNote } from "./note-property-write";
import { noteFrontmatterRecord } from "./note-type-backfill";
import { createNoteTypeChangeController, type NoteTypeChangeController } from "./note-type-change";
import { usualPropertyConfigPanel } from "./open-property-config";
import type { PaneMessages } from "./pane-messages";
import type { PaneProperties } from "./pane-properties";
import type { OpenPropertyConfigPanel } from "./property-config";
import { addPropertyToNote, editProperty, removePropertyFromNote } from "./property-flows";
import type { PropertyPanel } from "./property-panel";

export interface PropertyActionPorts {
  readonly options: EditorPaneOptions;
  readonly messages: PaneMessages;
  /**
   * Asked again for each action, and once more after a type change, because the object in use may
   * differ after a wait.
   */
  readonly getProperties: () => PaneProperties;
  readonly getNoteType: () => string;
  readonly isReadOnly: () => boolean;
  /** The person may only look at this workspace. */
  readonly isViewer: () => boolean;
  readonly focusProperties: () => Promise<PropertyPanel | null>;
  readonly onTypeChanged: (type: string) => void;
}

/** What a person does to a note's properties beyond changing a value: add, remove, repeat, another type. */
export class PropertyActions {
  /**
   * Null when the data has no way to commit a type change. changeType then writes nothing and
   * shows the current type again.
   */
  private readonly typeChange: NoteTypeChangeController | null;
  /**
   * Checked after the wait in changeType, so a change that ends late doesn't draw into a pane that
   * is gone.
   */
  private isDestroyed = false;

  constructor(private readonly ports: PropertyActionPorts) {
    this.typeChange = this.createTypeChange();
  }

  /**
   * Typing is held twice: from the call until the config panel opens, and from the choice until
   * the new field can take the focus. Each hold has to be ended, with true when something is there
   * to receive the keys and false otherwise.
   */
  async add(): Promise<void> {
    const { options, messages, getProperties } = this.ports;
    if (this.ports.isReadOnly()) {
      messages.showNotice(
        this.ports.isViewer()
          ? "This shared workspace is read-only for your Viewer role."
          : "This embedded editor is read-only.",
      );
      return;
    }
    const { noteId, data, addPropertyAction } = options;
    // Whoever knows the way types the property's name at once.
    const handOverTyping = addPropertyAction ? null : keepTyping();
    await this.ports.focusProperties();
    const properties = getProperties();
    // The flow writes the new value into these two objects and takes it out again if storing
    // fails, so they are passed on as they are, not as copies.
    const { values, custom } = properties;
    const refresh = () => properties.refresh();
    let handOverValue: ReturnType<typeof keepTyping> | undefined;
    // A failure is caught inside, so the lines after this call still run and end any hold on
    // typing that is left.
    await this.reporting(async () => {
      if (addPropertyAction) {
        await addPropertyAction(noteId, values, custom, refresh);
        return;
      }
      // Choosing “type” as the property to add takes this way, so the change runs through the
      // controller instead of a plain write.
      const setNoteType = (type: string) => this.changeType(type);
      const openPropertyConfigPanel: OpenPropertyConfigPanel = async (taken, given) => {
        const open = options.openPropertyConfigPanel ?? usualPropertyConfigPanel(options.vault);
        handOverTyping?.(true);
        // At once: the first key is handed over in a moment.
        const chosen = await open(taken, given);
        // Its value follows, and the field for it has yet to be drawn.
        if (chosen) handOverValue = keepTyping();
        return chosen;
      };
      const ports = { data, openPropertyConfigPanel, setNoteType, isLocked: this.isLocked() };
      const key = await addPropertyToNote(ports, noteId, values, custom, refresh);
      // With a null key nothing is waited for. A custom number property set up on a locked note,
      // for example, is chosen but refused: key is null, hasField false, and the kept typing is
      // given up.
      const hasField = key !== null && (await properties.rendered)?.focusRow(key);
      handOverValue?.(hasField === true);
      // Cleared so that the call after the work doesn't end the same hold twice. It is still set
      // there if adding failed after the choice.
      handOverValue = undefined;
    });
    handOverValue?.(false);
    // Nothing, unless the panel didn't open.
    handOverTyping?.(false);
  }

  async remove(key: string): Promise<void> {
    const { noteId, data, removePropertyAction } = this.ports.options;
    const properties = this.ports.getProperties();
    const { values, custom } = properties;
    const refresh = () => properties.refresh();
    await this.reporting(async () => {
      // removePropertyFromNote deletes the value first and puts it back when storing fails, then
      // throws, which becomes the toast.
      if (removePropertyAction) await removePropertyAction(noteId, key, values, custom, refresh);
      else await removePropertyFromNote({ data }, noteId, key, values, custom, refresh);
    });
  }

  async edit(key: string): Promise<void> {
    const {
      vault,
      noteId,
      editPropertyAction,
      openPropertyConfigPanel = usualPropertyConfigPanel(vault),
    } = this.ports.options;
    const properties = this.ports.getProperties();
    const refresh = () => properties.refresh();
    await this.reporting(async () => {
      // Changes the definition for the whole vault, not this note's value. False means cancelled
      // or refused because of the lock, so nothing is redrawn.
      if (editPropertyAction) await editPropertyAction(noteId, key, properties.values, refresh);
      else if (await editProperty(key, openPropertyConfigPanel, { isLocked: this.isLocked() })) refresh();
    });
  }

  /** Gives the stored rule, or undefined when the person changed their mind. */
  async editRepeat({ value, sourceNoteId }: Partial<PropertyDialogRequest>): Promise<unknown> {
    const { noteId, data, onPropertyChange } = this.ports.options;
    // The request may come from another note. An empty id counts as none and means this note.
    const id = sourceNoteId || noteId;
    const isOwn = id === noteId;
    const read = async () => {
      const note = isOwn ? this.ports.getProperties().values : await data.get(id);
      // Habits have a schedule of their own.
      if (!note || (isOwn ? this.ports.getNoteType() : note.type) === "habit") return null;
      // Without the method, history is undefined and its key is left out below. If the method
      // fails, the list is empty and the dialog still opens.
      const history = await data.listTaskOccurrences?.(id).catch(() => []);
      return { due: note.due, ...(history && { history }) };
    };
    const rule = await openWhenLoaded(read(), (task) =>
      task ? showRecurrenceDialog({ repeat: value, ...task }) : undefined,
    );
    // Undefined ends here with nothing written: cancelled, note not found, or a habit. Null passes
    // and is stored as having no rule.
    if (rule === undefined) return undefined;
    if (data.updateTaskRepeat) await data.updateTaskRepeat(id, rule, BY_HAND);
    else await patchNote(data, id, { repeat: (rule ?? undefined) as FrontmatterValue | undefined });
    // The panel shows this note, so a rule stored for another one must not be put into it.
    if (isOwn) {
      this.ports.getProperties().takeValue("repeat", rule ?? undefined);
      onPropertyChange?.("repeat", rule);
    }
    return rule;
  }

  /** Gives the new schedule, or undefined when the person changed their mind. */
  async editHabitSchedule({ sourceNoteId }: Partial<PropertyDialogRequest>): Promise<unknown> {
    const { noteId, data } = this.ports.options;
    let schedule: unknown;
    // After a failure the toast is shown and schedule stays undefined, which the caller sees just
    // like a cancelled dialog.
    await this.reporting(async () => {
      schedule = await data.editHabitSchedule?.(sourceNoteId || noteId);
    });
    return schedule;
  }

  async changeType(type: unknown): Promise<void> {
    if (typeof type !== "string" || type === "" || this.ports.isReadOnly()) return;
    await this.typeChange?.apply(type);
    // A refused or cancelled change leaves the type as it was.
    if (!this.isDestroyed) this.ports.getProperties().showType(this.ports.getNoteType());
  }

  destroy(): void {
    this.isDestroyed = true;
    this.typeChange?.destroy();
  }

  private createTypeChange(): NoteTypeChangeController | null {
    const { noteId, data } = this.ports.options;
    const { commitNoteTypeChange } = data;
    if (!commitNoteTypeChange) return null;
    return createNoteTypeChangeController({
      noteId,
      data: { commitNoteTypeChange },
      // Reads the stored note, not the panel's values. As a method it has its own “this”, so it
      // uses the constants from above.
      async getFrontmatter() {
        const note = await data.get(noteId);
        if (!note) throw new Error("The note no longer exists.");
        return noteFrontmatterRecord(note);
      },
      // Runs for progress as well as failure: the panel gets both, and the notice appears just
      // when there is an error.
      onStateChange: ({ pending, error }) => {
        this.ports.getProperties().showTypeState({ pending, error: error?.message ?? null });
        if (error) this.ports.messages.showNotice(`Type change failed: ${error.message}`);
      },
      // What else changed with the type comes from the file.
      onCommitted: ({ plan }) => this.ports.onTypeChanged(plan.newType),
    });
  }

  private isLocked(): boolean {
    const { noteId, data } = this.ports.options;
    // A note without metadata counts as unlocked.
    return data.getMeta(noteId)?.locked === true;
  }

  /**
   * The promise resolves even when the work failed, so callers can't tell the two apart by waiting
   * for it.
   */
  private async reporting(work: () => Promise<void>): Promise<void> {
    try {
      // Without the await, a rejection would pass by the catch and no toast would appear.
      await work();
    } catch (error) {
      this.ports.messages.showToast(`Save failed: ${messageOf(error)}`);
    }
  }
}
