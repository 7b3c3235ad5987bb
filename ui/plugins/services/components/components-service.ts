import type { PluginService } from "../service-context";
import { createMarkdownMount } from "./markdown";
import { createNoteEditorMount } from "./note-editor";
import { createSearchViewMount } from "./search-view";
import "./components.css";

/** Parts of the application that plug-ins put into their views. */
export const componentsService: PluginService = (context) => ({
  "components.searchView.mount": createSearchViewMount(context),
  "components.noteEditor.mount": createNoteEditorMount(context),
  "components.markdown.mount": createMarkdownMount(context),
});
