/*
 * Lists a video's caption tracks with a filter and resolves with the id of the chosen one, or null
 * on cancel. `rows` holds the tracks in the order shown, and the pointer, the filter and the keys
 * all work on it. At most one row is active, and `activate` moves the mark. Rows that the filter
 * hides stay in the list but are passed over by the arrow keys.
 */
import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createModalShell } from "../../kit/modal-shell";
import { groupTranscriptTracks, type TrackChoice } from "./track-groups";
import "./transcripts.css";

/** More languages than this are looked for by typing. */
const FILTERED_FROM = 9;

/** Asks in which language a video's words are wanted. Gives the track's id, or null when the question was closed. */
export function showTranscriptLanguagePicker(request: TrackChoice): Promise<string | null> {
  const { tracks, defaultTrackId } = request;
  const { suggested, others, selectedId } = groupTranscriptTracks(request);
  return new Promise((resolve) => {
    const shell = createModalShell({ testIdPrefix: "transcript-language", onCancel: () => resolve(null) });
    const choose = (id: string) => {
      shell.close();
      resolve(id);
    };
    const rows = [...suggested, ...others].map((track) => {
      const element = buildElement(
        "button",
        {
          type: "button",
          class: "kit-row",
          role: "option",
          tabindex: "-1",
          "aria-selected": String(track.id === selectedId),
          onClick: () => choose(track.id),
          // `row` and `activate` are declared further down. That works because this runs on a
          // pointer move, when both exist.
          onPointermove: () => activate(row),
        },
        buildElement("span", { class: "kit-row-label", text: track.label }),
        track.id === defaultTrackId && buildElement("span", { class: "kit-chip", text: "YouTube default" }),
      );
      const row = { track, element };
      return row;
    });
    // Falls back to the first row when none has the selected id, and is undefined if there are no
    // rows.
    let active = rows.find(({ track }) => track.id === selectedId) ?? rows[0];
    const activate = (row: (typeof rows)[number] | undefined) => {
      active?.element.removeAttribute("data-active");
      active = row;
      active?.element.setAttribute("data-active", "");
    };
    // `to` is exclusive: two suggested tracks out of five give 0 to 2 and 2 to 5. A group without
    // rows is filtered out and gets no heading.
    const groups = [
      { label: "Suggested", from: 0, to: suggested.length },
      { label: "All languages", from: suggested.length, to: rows.length },
    ]
      .filter(({ from, to }) => to > from)
      .map(({ label, from, to }) => {
        const heading = buildElement("div", { class: "transcript-language-group", text: label });
        return { heading, rows: rows.slice(from, to) };
      });
    const list = buildElement(
      "div",
      { class: "kit-list transcript-languages", role: "listbox", "aria-labelledby": shell.titleId },
      groups.flatMap(({ heading, rows: inGroup }) => [heading, ...inGroup.map(({ element }) => element)]),
    );
    const filter = buildElement("input", {
      type: "search",
      class: "kit-input",
      placeholder: "Filter languages…",
      "aria-label": "Filter languages",
      hidden: tracks.length < FILTERED_FROM,
      onInput: () => {
        const typed = filter.value.trim().toLowerCase();
        for (const { track, element } of rows) {
          // A label matches anywhere, a language code only from its start. Typing `en` finds the
          // code `en-GB` and also the label "French"; an empty filter shows every row.
          element.hidden =
            !track.label.toLowerCase().includes(typed) && !track.language.toLowerCase().startsWith(typed);
        }
        for (const group of groups) group.heading.hidden = group.rows.every(({ element }) => element.hidden);
        // True when the active row is now hidden and also when there is none. The first row shown
        // takes over; if nothing matches, no row is active and Enter chooses nothing.
        if (active?.element.hidden !== false) activate(rows.find(({ element }) => !element.hidden));
      },
    });
    shell.card.addEventListener("keydown", (event) => {
      // While text is being composed, the arrows and Enter belong to the input method.
      if (event.isComposing) return;
      const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
      if (step !== 0) {
        event.preventDefault();
        const shown = rows.filter(({ element }) => !element.hidden);
        // The step stops at the ends: with four rows shown, ArrowDown on index 3 stays there. With
        // none shown the index is -1 and `next` is undefined.
        const next = shown[Math.min(Math.max(shown.indexOf(active!) + step, 0), shown.length - 1)];
        activate(next);
        // While the filter has the focus only the mark moves, so that typing can go on.
        if (document.activeElement !== filter) next?.element.focus();
        next?.element.scrollIntoView({ block: "nearest" });
      } else if (event.key === "Enter" && event.target === filter && active && !active.element.hidden) {
        // Handled for the filter only, because Enter on a focused row already clicks its button.
        event.preventDefault();
        choose(active.track.id);
      }
    });
    shell.titleEl.textContent = "Transcript language";
    const count = countOf(tracks.length, "language");
    shell.body.append(buildElement("p", { text: `This video has captions in ${count}.` }), filter, list);
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }));
    // The first active row was only assigned so far; this call sets its mark.
    activate(active);
    active?.element.scrollIntoView({ block: "nearest" });
    // Focusing a text field on a touch device can bring up the on-screen keyboard, so there the
    // active row gets the focus.
    if (!filter.hidden && matchMedia("(pointer: fine)").matches) filter.focus();
    else active?.element.focus();
  });
}
