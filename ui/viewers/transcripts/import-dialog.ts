/*
 * Shows a dialog that turns a video address and its captions, fetched or pasted, into a new note
 * or an addition to an existing one. The address field drives the title lookup and drops fetched
 * captions once it names another video. `fetchCaptions` only fills the dialog; `save` gathers the
 * paragraphs, checks the input and hands over to `append` or `create`. The caller's promise gives
 * null on cancel and a result after a successful save, while a failed save leaves the dialog open.
 */
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { getTranscriptSources } from "../../../shared/transcript-sources/registry";
import type { TranscriptSegment } from "../../../shared/transcript-sources/types";
import { fetchVideoMetadata } from "../../../shared/transcript-sources/video-metadata";
import { buildElement } from "../../kit/build-element";
import { createButton, createField } from "../../kit/controls";
import { keepsWrittenText } from "../../kit/dialogs";
import { createModalShell, type ModalShellHandle } from "../../kit/modal-shell";
import { parseYouTubeUrl } from "../../note/links/media-url";
import { normalizeLanguageCode } from "../../note/locale/languages";
import { keepDialogField } from "../../note-session/half-typed-field";
import { writeDeviceKey } from "../../vault/startup/device-keys";
import {
  appendTranscriptText,
  buildTranscriptBody,
  findTranscriptLinks,
  groupTranscriptParagraphs,
  parsePastedTranscript,
  watchUrlOf,
} from "./transcript-text";
import "./transcripts.css";

export interface TranscriptImportOptions {
  readonly initialVideoUrl?: string;
  /** The note at whose end the transcript goes. Without it, a note is created. */
  readonly appendToNote?: {
    readonly noteId: string;
    getContent(): string;
    appendContent(text: string): void | Promise<void>;
  };
  createNote(
    fields: Readonly<Record<string, string | string[]>>,
    body: string,
    folder: string | undefined,
  ): Promise<string>;
  /** Asks for a folder of the vault; null when that was called off. */
  pickFolder(): Promise<string | null>;
}

export interface TranscriptImportResult {
  readonly noteId: string;
  readonly appended?: true;
  readonly language?: string | undefined;
  readonly paragraphCount?: number;
}

/** The folder of the last transcript that got a note of its own, on this device. */
const FOLDER_KEY = "quimbel:transcript-folder";
const LANGUAGE_HINT = "Choose a language or enter a valid language code such as pl or pt-BR.";

/** Takes a video's words from its captions, or as somebody copied them. Null when it was closed without any. */
export function showTranscriptImportDialog(options: TranscriptImportOptions): Promise<TranscriptImportResult | null> {
  return new Promise((resolve) => new ImportDialog(options, resolve));
}

class ImportDialog {
  /** The address may name another video by now. */
  private fetched: { readonly videoId: string; readonly segments: readonly TranscriptSegment[] } | null = null;
  /**
   * Setting `value` in code fires no input event, so a suggested title leaves this false. Once
   * somebody has typed, it stays true and the title is no longer replaced, even if the field is
   * emptied again.
   */
  private titleIsTyped = false;
  /**
   * The watch address whose title was asked for last, empty for none. It prevents a repeated
   * lookup and tells a late answer from the current one.
   */
  private prefetched = "";
  /**
   * Undefined means that no folder was chosen yet. An empty string is a choice of its own, the
   * vault root, so the two must not be merged.
   */
  private folder = localStorage.getItem(FOLDER_KEY) ?? undefined;
  /**
   * The first registered source, if there is one. Without it the fetch button is left out of the
   * form and pasting is the only way.
   */
  private readonly source = getTranscriptSources()[0];
  private readonly shell: ModalShellHandle = createModalShell({
    testIdPrefix: "transcript-import",
    onCancel: () => this.resolve(null),
    onBeforeEscape: () => keepsWrittenText(this.shell),
  });
  private readonly url = buildElement("input", {
    type: "url",
    class: "kit-input",
    placeholder: "https://www.youtube.com/watch?v=…",
    onInput: () => {
      // Video ids are compared, not addresses, so another way of writing the same video's address
      // keeps the captions. An address that cannot be read gives undefined and drops them.
      if (this.fetched && this.fetched.videoId !== this.videoId()) {
        this.fetched = null;
        this.say("");
      }
      void this.prefetchTitle();
    },
  });
  private readonly title = buildElement("input", {
    type: "text",
    class: "kit-input",
    onInput: () => {
      this.titleIsTyped = true;
    },
  });
  private readonly titleStatus = buildElement("p", { class: "transcript-import-status", role: "status" });
  private readonly language = buildElement("input", { type: "text", class: "kit-input", placeholder: "Any" });
  private readonly pasted = buildElement("textarea", { class: "kit-input", rows: 6, spellcheck: "false" });
  private readonly status = buildElement("p", { class: "transcript-import-status", role: "status" });
  private readonly fetchButton = createButton({ label: "Fetch captions", onClick: () => void this.fetchCaptions() });
  private readonly folderButton = createButton({ label: "", icon: "folder", onClick: () => void this.chooseFolder() });
  private readonly submit: HTMLButtonElement;

  constructor(
    private readonly options: TranscriptImportOptions,
    private readonly resolve: (result: TranscriptImportResult | null) => void,
  ) {
    const { shell, source } = this;
    const { appendToNote, initialVideoUrl = "" } = options;
    this.url.value = initialVideoUrl;
    this.submit = createButton({
      label: appendToNote ? "Add transcript" : "Create note",
      kind: "primary",
      onClick: () => void this.save(),
    });
    this.showFolder();
    shell.titleEl.textContent = appendToNote ? "Add a transcript" : "Transcript of a video";
    shell.body.append(
      buildElement("div", { class: "transcript-import-form" }, [
        createField("YouTube URL", this.url),
        !appendToNote && [buildElement("div", {}, createField("Title", this.title), this.titleStatus)],
        createField("Language", this.language, "A code such as pl or pt-BR. Empty takes the video's own."),
        source && buildElement("div", { class: "transcript-import-row" }, this.fetchButton),
        createField(
          source ? "Or paste the transcript" : "Transcript",
          this.pasted,
          "Copy it from the video's transcript panel, with its times.",
        ),
        !appendToNote && buildElement("div", { class: "transcript-import-row" }, this.folderButton),
        this.status,
      ]),
    );
    keepDialogField(this.pasted, { at: "transcript", noteId: appendToNote?.noteId });
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), this.submit);
    // The focus goes to what is needed next: the address if none was given, otherwise the fetch
    // button, or the paste field where there is no source.
    (initialVideoUrl ? (source ? this.fetchButton : this.pasted) : this.url).focus();
    // An address set in the constructor fires no input event, so its title has to be looked up
    // from here.
    void this.prefetchTitle();
  }

  private videoId(): string | undefined {
    return parseYouTubeUrl(this.url.value.trim())?.videoId;
  }

  private say(text: string, failed = false): void {
    this.status.textContent = text;
    // Any later message that is no failure removes the mark again.
    this.status.toggleAttribute("data-failed", failed);
  }

  private async prefetchTitle(): Promise<void> {
    if (this.options.appendToNote) return;
    const videoId = this.videoId();
    const url = videoId ? watchUrlOf(videoId) : "";
    // The address was rebuilt from the video id, so edits that leave the id alone start no new
    // lookup.
    if (url === this.prefetched) return;
    this.prefetched = url;
    // It is that of another video.
    if (!this.titleIsTyped) this.title.value = "";
    this.titleStatus.textContent = url ? "Fetching title…" : "";
    if (!url) return;
    const found = await fetchVideoMetadata(url);
    // The address changed during the lookup. The call for the newer one looks after the status and
    // the title, so this answer must not touch them.
    if (this.prefetched !== url) return;
    this.titleStatus.textContent = found ? "" : "Could not fetch the video title — enter one manually.";
    if (found) this.suggestTitle(found.title);
  }

  /**
   * Fills an empty field only. Titles can come from the lookup and from the fetched captions, and
   * the one that arrives first stays.
   */
  private suggestTitle(title: string | undefined): void {
    if (title && !this.titleIsTyped && this.title.value === "") this.title.value = title;
  }

  private async chooseFolder(): Promise<void> {
    const folder = await this.options.pickFolder();
    // Null leaves the former folder in place, while an empty string replaces it.
    if (folder !== null) this.folder = folder;
    this.showFolder();
  }

  private showFolder(): void {
    this.folderButton.querySelector("span")!.textContent =
      this.folder === undefined ? "Folder for notes" : this.folder || "Vault root";
  }

  /** Empty for any language. Fails with what is wrong about the typed one. */
  private readLanguage(): string {
    const typed = this.language.value.trim();
    const code = typed === "" ? "" : normalizeLanguageCode(typed);
    // Null marks a code that cannot be read; an empty string passes, as no language is required.
    if (code === null) throw new Error(LANGUAGE_HINT);
    return code;
  }

  private async fetchCaptions(): Promise<void> {
    // The id is held for the whole fetch, because the address can still be edited while the
    // captions are on their way.
    const videoId = this.videoId();
    if (!videoId || !this.source) {
      this.say("Enter a valid YouTube URL before fetching.", true);
      return;
    }
    const label = this.fetchButton.querySelector("span")!;
    this.fetchButton.disabled = true;
    label.textContent = "Fetching…";
    try {
      // Read inside the `try`, so that a wrong code is reported by the catch below and the button
      // is restored by `finally`.
      const wanted = this.readLanguage();
      const transcript = await this.source.fetchTranscript(videoId, wanted ? { language: wanted } : {});
      // When the source names no language, the wanted one is kept, which may be empty.
      const language = transcript.language ? normalizeLanguageCode(transcript.language) : wanted;
      if (language === null) throw new Error("The caption source returned an invalid language code.");
      // The captions belong to the address from before, so they are not stored. `finally` still
      // runs after this return and frees the button.
      if (this.videoId() !== videoId) return this.say("The address names another video now.", true);
      const { segments, title } = transcript;
      this.fetched = { videoId, segments };
      this.suggestTitle(title);
      // `save` reads the language from this field, so what was found has to be put there, where it
      // can also be corrected.
      this.language.value = language;
      const count = groupTranscriptParagraphs(segments).length;
      this.say(`Captions fetched: ${countOf(count, "paragraph")}.`);
    } catch (error) {
      this.fetched = null;
      const reason = (error instanceof Error && messageOf(error)) || "unknown error";
      // The reason may end in a full stop of its own. It is cut off, so that "Not found." becomes
      // "Automatic fetch failed: Not found. Paste the transcript instead."
      this.say(`Automatic fetch failed: ${reason.replace(/\.$/, "")}. Paste the transcript instead.`, true);
    } finally {
      this.fetchButton.disabled = false;
      label.textContent = "Fetch captions";
    }
  }

  private async save(): Promise<void> {
    const { appendToNote } = this.options;
    const videoId = this.videoId();
    // NFC joins a letter and a separate accent into one character where such a character exists,
    // so titles that look alike are stored alike.
    const title = this.title.value.trim().normalize("NFC");
    // What somebody pasted, they meant: it comes before what was fetched.
    const pasted = parsePastedTranscript(this.pasted.value);
    // A paste from which no segment can be read counts as no paste, and the fetched captions are
    // used instead.
    const paragraphs = groupTranscriptParagraphs(pasted.length > 0 ? pasted : (this.fetched?.segments ?? []));
    if (!videoId) return this.say("Enter a valid YouTube URL.", true);
    if (!appendToNote && title === "") return this.say("Enter a title for the transcript note.", true);
    if (paragraphs.length === 0) {
      return this.say("No transcript found — paste captions or fetch them first.", true);
    }
    let language: string;
    try {
      language = this.readLanguage();
    } catch (error) {
      return this.say(messageOf(error), true);
    }
    // Prevents a second press from writing twice while the first is under way. Only a failure
    // enables the button again, since success closes the dialog.
    this.submit.disabled = true;
    try {
      const result = appendToNote
        ? await this.append(videoId, paragraphs, language)
        : await this.create(videoId, paragraphs, language, title);
      this.shell.close();
      this.resolve(result);
    } catch (error) {
      const reason = (error instanceof Error && messageOf(error)) || "unknown error";
      const failure = appendToNote ? "Could not add the transcript" : "Could not create the note";
      this.say(`${failure}: ${reason.replace(/\.$/, "")}.`, true);
      this.submit.disabled = false;
    }
  }

  private async append(videoId: string, paragraphs: readonly TranscriptSegment[], language: string) {
    // The two functions are taken off their object and called without it, so whoever passes them
    // in must not rely on `this`.
    const { noteId, getContent, appendContent } = this.options.appendToNote!;
    // Read when saving, not when the dialog opened, so a transcript added in the meantime is
    // noticed. The error below is caught by `save` and shown in the status line.
    const content = String(getContent());
    if (findTranscriptLinks(content, videoId).length > 0) throw new Error("This note already has a transcript.");
    await appendContent(appendTranscriptText(content, watchUrlOf(videoId), paragraphs));
    return { noteId, appended: true as const, language: language || undefined, paragraphCount: paragraphs.length };
  }

  private async create(
    videoId: string,
    paragraphs: readonly TranscriptSegment[],
    language: string,
    title: string,
  ): Promise<TranscriptImportResult> {
    const video = watchUrlOf(videoId);
    // An empty language spreads nothing, so the note gets no `videoLanguage` field at all instead
    // of an empty one.
    const fields = { title, video, tags: ["transcript"], ...(language && { videoLanguage: language }) };
    const noteId = await this.options.createNote(fields, buildTranscriptBody(video, paragraphs), this.folder);
    // Stored only after the note exists, so a failed attempt leaves the remembered folder as it
    // was.
    if (this.folder !== undefined) writeDeviceKey(localStorage, FOLDER_KEY, this.folder);
    return { noteId };
  }
}
