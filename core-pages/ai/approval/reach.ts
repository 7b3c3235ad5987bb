import type { AssistantData, ToolPreparation } from "../../../ui/ai/assistant/contracts";
import { detectHeadingRenames } from "../../../ui/note/links/heading-renames";
import { namesOfNewNote } from "../../../ui/vault/data-layer/links/link-followups";

/** The folders in which a call changes something. Links in other notes may change with it: then it has none. */
export type Reach = Pick<ToolPreparation, "folders">;

/** Whether others get to read what a call writes. The person is asked about that every time. */
export function isReadByOthers({ folders }: Reach, data: Pick<AssistantData, "isShared">): boolean {
  return folders ? folders.some((folder) => data.isShared(folder)) : data.isShared();
}

export function reachOfNewNote(title: string, folder: string, data: Pick<AssistantData, "resolveTitle">): Reach {
  // Links to a namesake name its folder from then on.
  const hasNamesake = namesOfNewNote(title).some((name) => data.resolveTitle(name) !== null);
  return hasNamesake ? {} : { folders: [folder] };
}

interface ChangedNote {
  readonly subdir: string;
  readonly isRenamed: boolean;
  readonly body: string;
  readonly newBody?: string;
}

export function reachOfChanges(changes: readonly ChangedNote[]): Reach {
  // Links name a note by its title and a heading, and follow both.
  const isLinkedAnew = ({ isRenamed, body, newBody }: ChangedNote) =>
    isRenamed || (newBody !== undefined && detectHeadingRenames(body, newBody).length > 0);
  return changes.some(isLinkedAnew) ? {} : { folders: [...new Set(changes.map(({ subdir }) => subdir))] };
}
