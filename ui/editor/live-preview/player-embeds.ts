/*
 * Replaces a line that only embeds a sound or film with a player, and reads the file when Play is
 * pressed. The press resolves the path, reads the bytes into a Blob and puts a player with an
 * object URL in place of the offer. The plugin openPlayers keeps the players of an editor: when a
 * widget's element is destroyed, its player moves to the editor's root element and goes on, and
 * the next widget drawn for that file takes it back. Players end when their file is no longer
 * embedded in the text or the editor is destroyed.
 */
import type { EditorState, Extension } from "@codemirror/state";
import { type EditorView, ViewPlugin, type ViewUpdate, WidgetType } from "@codemirror/view";
import { lookupAssetViewers } from "../../../shared/asset-viewer-registry/built-in";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { selectionTouches } from "../kit/caret";
import { editorSourceNoteId, editorVault } from "../kit/state-values";
import { blockReplacements } from "./block-replacements";
import { lineEntries } from "./line-entries";
import { createEmbedEditButton } from "./media-embeds";
import "./media-embeds.css";

interface Recording {
  readonly file: string;
  readonly isVideo: boolean;
}

/** A sound or film of the vault that a note embeds on a line alone, as `![[talk.mp3]]`. */
const recordingLines = lineEntries((line): Recording | null => {
  // From "![[talk.mp3|Song]]" this takes "talk.mp3". A target with # or ^ doesn't match, and the
  // cheap search in front spares most text the pattern.
  const file = line.includes("![[") ? /^\s*!\[\[([^[\]|#^]+)(?:\|[^[\]]*)?\]\]\s*$/.exec(line)?.[1]?.trim() : undefined;
  if (!file) return null;
  const id = viewerOf(file)?.id;
  return id === "audio" || id === "video" ? { file, isVideo: id === "video" } : null;
});

function viewerOf(file: string) {
  // The first viewer decides both whether a file is played and, later, how many bytes may be read.
  return lookupAssetViewers({ path: file }).viewers[0];
}

/**
 * The players of a note. The editor takes away what is out of sight, but whoever listens writes on below: a player goes on
 * beside the text then, unseen, until its place is drawn again or has gone from the text.
 */
const openPlayers = ViewPlugin.fromClass(
  class {
    /**
     * Keyed by player, not by file, as a note may embed one file twice and play both.
     */
    private readonly files = new Map<HTMLMediaElement, string>();

    constructor(private readonly view: EditorView) {}

    add(player: HTMLMediaElement, file: string): void {
      this.files.set(player, file);
    }

    /** A player of the file that has no place now. */
    find(wanted: string): HTMLMediaElement | undefined {
      // Only a player directly under the editor's root element is free. One inside a widget has
      // its frame as parent, so a second embed of the same file can't take it away.
      const isFree = (player: HTMLMediaElement) => player.parentElement === this.view.dom;
      return [...this.files].find(([player, file]) => file === wanted && isFree(player))?.[0];
    }

    update({ docChanged, state }: ViewUpdate): void {
      // Moving the caret or scrolling can't remove an embed, so the entries are compared only
      // after a change of the text.
      if (!docChanged || this.files.size === 0) return;
      const { entries } = state.field(recordings);
      for (const [player, file] of this.files) if (!entries.some((entry) => entry.file === file)) this.end(player);
    }

    destroy(): void {
      for (const player of this.files.keys()) this.end(player);
    }

    /**
     * Taking the element out isn't enough: it is paused so that no sound goes on, and the object
     * URL is revoked because it keeps the whole recording in memory.
     */
    private end(player: HTMLMediaElement): void {
      this.files.delete(player);
      player.pause();
      player.remove();
      URL.revokeObjectURL(player.src);
    }
  },
);

const viewOf = new WeakMap<HTMLElement, EditorView>();

class PlayerWidget extends WidgetType {
  constructor(private readonly recording: Recording) {
    super();
  }

  /**
   * Whether it is a film follows from the file, so the name is enough. An equal widget keeps its
   * element, and with it the player.
   */
  override eq({ recording }: PlayerWidget): boolean {
    return this.recording.file === recording.file;
  }

  override get estimatedHeight(): number {
    return 72;
  }

  override toDOM(view: EditorView): HTMLElement {
    const { file } = this.recording;
    const frame = buildElement("div", { class: "cm-media-embed-frame" });
    const element = buildElement(
      "div",
      { class: "cm-media-embed cm-media-file", contenteditable: "false" },
      frame,
      createEmbedEditButton(view, `Edit the line of ${file}`),
    );
    viewOf.set(element, view);
    // A player that went on out of sight is put back with its position and sound, without reading
    // the file again.
    const open = view.plugin(openPlayers)?.find(file);
    if (open) {
      frame.append(open);
      return element;
    }
    // A note may hold hours of sound. They are read once somebody wants to hear them, who may press again meanwhile.
    let isAsked = false;
    const onClick = () => {
      if (!isAsked) void this.play(view, element, frame);
      isAsked = true;
    };
    const play = createButton({ label: "Play", small: true, onClick });
    play.setAttribute("aria-label", `Play ${file}`);
    const name = buildElement("span", { class: "cm-media-embed-address", text: file });
    frame.append(buildElement("div", { class: "cm-media-embed-offer" }, play, name));
    return element;
  }

  /**
   * The player is moved out before the element is dropped. Being under the editor's root element
   * is also what marks it as free for the next drawing.
   */
  override destroy(element: HTMLElement): void {
    const player = element.querySelector("audio, video");
    if (player) viewOf.get(element)?.dom.append(player);
  }

  override ignoreEvent(): boolean {
    return true;
  }

  private async play(view: EditorView, element: HTMLElement, frame: HTMLElement): Promise<void> {
    const { file, isVideo } = this.recording;
    const tell = (text: string) => {
      frame.replaceChildren(buildElement("p", { class: "cm-media-embed-fallback", role: "status", text }));
      view.requestMeasure();
    };
    const recording = await readRecording(view.state, file);
    // The place may have gone during the reading. Nothing is played then, and no object URL has
    // been made that would need revoking.
    if (!element.isConnected) return;
    // Text instead of a Blob is the reason why it can't be played, and takes the place of the
    // offer.
    if (typeof recording === "string") return tell(recording);
    const player = buildElement(isVideo ? "video" : "audio", {
      controls: true,
      autoplay: true,
      playsinline: isVideo,
      src: URL.createObjectURL(recording),
      "aria-label": file,
    });
    player.addEventListener("error", () => tell(`This device cannot play ${file}.`));
    // The size of a film is known only from here on, so the editor measures once more.
    player.addEventListener("loadedmetadata", () => view.requestMeasure());
    // Registered before it is shown, so that the plugin can end it however soon the embed goes.
    view.plugin(openPlayers)?.add(player, file);
    frame.replaceChildren(player);
    // The pressed button has just been removed, so the focus goes to the player, without scrolling
    // the text.
    player.focus({ preventScroll: true });
    view.requestMeasure();
  }
}

/** What a file holds, or why it can't be played. */
async function readRecording(state: EditorState, file: string): Promise<Blob | string> {
  const vault = state.facet(editorVault);
  const sourceNoteId = state.facet(editorSourceNoteId) ?? "";
  const viewer = viewerOf(file);
  try {
    const path = await vault?.resolveAssetPath(file, { sourceNoteId });
    // A viewer without a limit of bytes ends here too, so no file is read without one.
    if (!path || !vault || !viewer?.maxBytes) return `Embedded file not found: ${file}`;
    const bytes = await vault.readFile(path, { maxBytes: viewer.maxBytes });
    return new Blob([bytes as Uint8Array<ArrayBuffer>], { type: viewer.mimeTypes[0] ?? "" });
  } catch (error) {
    // A file over the limit gets a message of its own. Every failure caught here becomes text, so
    // the caller needs no handling of errors.
    const isTooLarge = (error as { code?: unknown } | null)?.code === "size-limit";
    return `${isTooLarge ? "Too large to be played here" : "Couldn't load embedded file"}: ${file}`;
  }
}

/**
 * The plugin reads the entries from this field, and CodeMirror throws for a field that isn't in
 * the state, so the two must be installed together.
 */
const recordings = blockReplacements({
  ...recordingLines,
  isRevealed: (state, { from, to }) => selectionTouches(state, from, to),
  createWidget: (_, recording) => new PlayerWidget(recording),
});

/** Plays sounds and films where a note embeds them. */
export const playerEmbeds: Extension = [recordings, openPlayers];
