/*
 * Gives a note its video actions: watching beside the text, fetching the transcript into the note,
 * and making a new note from a transcript. The address is read afresh from the note's properties
 * on each use, and a change of it closes the running player. Watch mode and the transcript tools
 * are loaded on first use, so the code checks again after such waits whether the note is still
 * open. A fetched transcript is appended through the live editor, then tagged; where none is
 * available, an import dialog takes over.
 */
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { getTranscriptSources } from "../../../shared/transcript-sources/registry";
import { editorServices } from "../../../ui/editor/kit/services";
import { setNoteTags } from "../../../ui/editor/pane/note-tags";
import { openWhenLoaded } from "../../../ui/kit/keep-typing";
import { showToast } from "../../../ui/kit/toast";
import { parseYouTubeUrl } from "../../../ui/note/links/media-url";
import { offersNewNotes } from "../../../ui/note-actions/may-write";
import type { NoteExtraFactory, NoteScene } from "../contracts";
import type { WatchMode } from "./watch-mode";

/** A note whose property `video` leads to one: it plays beside the text, and its words can be put there. */
export const createVideo: NoteExtraFactory = (scene) => {
  const { noteId, data, pane } = scene;
  let watching: WatchMode | null = null;
  let isFetching = false;
  let isOpen = true;
  // A value in the text's own properties wins over the stored file's; null or a missing one falls
  // through. What is no string or no YouTube address counts as no video.
  const videoUrl = () => {
    // The note's own properties are there only once it has been read.
    const video = pane.getFrontmatter().video ?? data.getFile(noteId)?.custom?.video;
    return typeof video === "string" && parseYouTubeUrl(video) ? video : null;
  };
  // The address the current state was built for, compared on each file change.
  let shownUrl = videoUrl();

  // With a video already open, a given second moves it there and plays; without one, the call
  // changes nothing. Otherwise the player is opened, beginning at that second if given.
  async function watch(startSeconds?: number): Promise<void> {
    const url = videoUrl();
    if (watching && startSeconds !== undefined) {
      watching.player?.seekTo(startSeconds);
      watching.player?.play();
    }
    if (!url || watching) return;
    const { createWatchMode } = await import("./watch-mode");
    // While the module loaded, the note may have closed or another call may have opened the
    // player. Without this check there could be two players, one with nobody to destroy it.
    if (!isOpen || watching) return;
    watching = createWatchMode({
      paneEl: pane.getMainEl(),
      editorEl: pane.getEditorAreaEl(),
      videoUrl: url,
      startSeconds,
      getView: () => pane.getEditor()?.getView() ?? null,
    });
    watching.enable();
    scene.refreshActions();
  }

  function stopWatching(): void {
    watching?.destroy();
    watching = null;
    // While disposing, isOpen is already false, so the closing note's actions are not refreshed.
    if (isOpen) scene.refreshActions();
  }

  async function fetchTranscript(): Promise<void> {
    const url = videoUrl();
    // One fetch at a time: a second request during a running one is dropped, so the transcript is
    // not appended twice.
    if (isFetching || !url) return;
    isFetching = true;
    const endNotice = showToast({ message: "Fetching the transcript…", duration: 0 });
    try {
      await fetchTranscriptIntoNote(scene, url, () => isOpen);
    } catch (error) {
      showToast({ message: `Could not fetch transcript: ${messageOf(error)}` });
    } finally {
      endNotice();
      isFetching = false;
    }
  }

  // The video may be set, changed or taken away while the note is open.
  const stopFollowing = data.onFileChange(noteId, () => {
    // File changes come for other reasons too. An unchanged address leaves the video playing.
    if (videoUrl() === shownUrl) return;
    shownUrl = videoUrl();
    stopWatching();
    scene.refreshActions();
  });

  return {
    actions: [
      {
        label: "Watch video",
        icon: "play",
        inBar: true,
        isOn: () => watching !== null,
        isAvailable: () => videoUrl() !== null,
        run: () => (watching ? stopWatching() : void watch()),
      },
      {
        label: "Fetch transcript",
        icon: "captions",
        isAvailable: () => videoUrl() !== null && !pane.isReadOnly(),
        run: () => void fetchTranscript(),
      },
      {
        label: "New note from a video's transcript…",
        icon: "captions",
        isAvailable: () => offersNewNotes(data),
        run: () => void importTranscript(scene),
      },
    ],
    receive({ watchAtSeconds, importTranscript: wantsImport, ...place }) {
      // A missing value becomes NaN and is passed over, as is -3. "75" counts as 75, and 0 is a
      // valid moment.
      const start = Number(watchAtSeconds ?? Number.NaN);
      if (Number.isFinite(start) && start >= 0) {
        // Neither Back nor a restart may ask for the video again by itself.
        scene.ctx.keepNav?.(place);
        void watch(start);
      }
      if (wantsImport) void importTranscript(scene);
    },
    dispose() {
      // Has to come first: a watch mode still loading then gives up, and a running fetch fails at
      // its next look for the editor.
      isOpen = false;
      stopFollowing();
      stopWatching();
    },
  };
};

async function fetchTranscriptIntoNote(scene: NoteScene, url: string, isOpen: () => boolean): Promise<void> {
  const { noteId, pane } = scene;
  const [{ fetchVideoTranscript }, { showTranscriptLanguagePicker }] = await Promise.all([
    import("../../../ui/viewers/transcripts/fetch-video-transcript"),
    import("../../../ui/viewers/transcripts/language-picker"),
  ]);
  // Looks the editor up at each use instead of holding it across the waits, in which the note may
  // close. Throwing ends the whole fetch, and fetchTranscript shows the message.
  const view = () => {
    const editor = isOpen() ? pane.getEditor()?.getView() : null;
    if (!editor) throw new Error("The video note is no longer open.");
    return editor;
  };
  const getContent = () => view().state.doc.toString();
  const appendContent = (text: string) => {
    const editor = view();
    if (editor.state.readOnly) throw new Error("The vault is currently read-only.");
    // The end is taken from the state at this moment, so text typed during the fetch stays before
    // the transcript.
    editor.dispatch({ changes: { from: editor.state.doc.length, insert: text }, userEvent: "input" });
  };
  const { videoLanguage } = pane.getFrontmatter();
  const fetched = await fetchVideoTranscript({
    videoUrl: url,
    ...(typeof videoLanguage === "string" && { language: videoLanguage }),
    source: getTranscriptSources()[0],
    getContent,
    appendContent,
    chooseTrack: showTranscriptLanguagePicker,
  });
  if (fetched.status === "exists") {
    showToast({ message: "This note already has a transcript." });
    return;
  }
  // The dialog gets the same two functions, so it can append to this note under the same checks.
  const added =
    fetched.status === "unavailable"
      ? await openImport(scene, { initialVideoUrl: url, appendToNote: { noteId, getContent, appendContent } })
      : fetched;
  // A dismissed dialog, or a result without a paragraph count, ends here and the note gets no tag.
  if (!added || !("paragraphCount" in added)) return;
  // Runs after the text is in the note, so a failure here is reported but takes nothing back.
  const failures = await recordTranscript(scene, added.language ?? "");
  const count = added.paragraphCount ?? 0;
  showToast({
    message:
      failures.length > 0
        ? `Transcript added, but could not save its ${failures.join("; ")}`
        : `Added ${countOf(count, "transcript paragraph")}.`,
  });
}

/** Lets the note be found among those with a transcript. Gives what failed. */
async function recordTranscript({ data, noteId }: NoteScene, language: string): Promise<string[]> {
  const parts = [
    { name: "tag", save: () => setNoteTags(data, noteId, { added: ["transcript"], removed: [] }, "transcript") },
    { name: "language", save: async () => language && data.update(noteId, { videoLanguage: language }) },
  ];
  const failures: string[] = [];
  for (const { name, save } of parts) {
    try {
      await save();
    } catch (error) {
      console.warn(`[transcript] could not save the ${name}`, error);
      failures.push(`${name}: ${messageOf(error)}`);
    }
  }
  return failures;
}

async function importTranscript(scene: NoteScene): Promise<void> {
  const created = await openImport(scene, {});
  if (created) scene.ctx.navigate("notes", { noteId: created.noteId });
}

/**
 * Taken from the dialog's own signature. An import inside typeof exists for types alone and loads
 * nothing.
 */
type ImportOptions = Parameters<
  typeof import("../../../ui/viewers/transcripts/import-dialog")["showTranscriptImportDialog"]
>[0];

/**
 * Without appendToNote the dialog works on a new note, made through createNote. A missing folder
 * picker or a dismissed choice both become null.
 */
async function openImport({ data }: NoteScene, options: Pick<ImportOptions, "initialVideoUrl" | "appendToNote">) {
  const dialog = import("../../../ui/viewers/transcripts/import-dialog");
  return openWhenLoaded(dialog, ({ showTranscriptImportDialog }) =>
    showTranscriptImportDialog({
      ...options,
      createNote: (fields, body, folder) => data.create("note", fields, body, folder, "transcript-import"),
      pickFolder: async () =>
        (await editorServices().pickFolder?.({ heading: "Folder for transcripts", confirmText: "Choose" })) ?? null,
    }),
  );
}
