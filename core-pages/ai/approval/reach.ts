import { Slices } from "../../../shared/slices";
import type { AssistantData, ToolPreparation } from "../../../ui/ai/assistant/contracts";
import { detectHeadingRenames } from "../../../ui/note/links/heading-renames";
import { namesOfNewNote } from "../../../ui/vault/data-layer/links/link-followups";

/** The folders in which a call changes something. Links in other notes may change with it: then it has none. */
export type Reach = Pick<ToolPreparation, "folders">;

/** Whether others get to read what a call writes. The person is asked about that every time. */
export function isReadByOthers({ folders }: Reach, data: Pick<AssistantData, "isShared">): boolean {
  return folders ? folders.some((folder) => data.isShared(folder)) : data.isShared();
}

/** Links to a namesake name its folder from then on. */
function hasNamesake(title: string, data: Pick<AssistantData, "resolveTitle">): boolean {
  return namesOfNewNote(title).some((name) => data.resolveTitle(name) !== null);
}

export function reachOfNewNote(title: string, folder: string, data: Pick<AssistantData, "resolveTitle">): Reach {
  return hasNamesake(title, data) ? {} : { folders: [folder] };
}

interface ChangedNote {
  readonly id: string;
  readonly subdir: string;
  /** Only when it changes. */
  readonly newTitle?: string | undefined;
  readonly body: string;
  readonly newBody?: string;
}

export async function reachOfChanges(changes: readonly ChangedNote[], data: AssistantData): Promise<Reach> {
  const own = changes.map(({ subdir }) => subdir);
  const linkedAnew: ChangedNote[] = [];
  // There may be hundreds of long texts.
  const slices = new Slices();
  for (const change of changes) {
    if (slices.due()) await slices.rest();
    const { newTitle, body, newBody = body } = change;
    // Links name a note by its title and a heading, and follow both.
    if (newTitle !== undefined || detectHeadingRenames(body, newBody).length > 0) linkedAnew.push(change);
  }
  if (linkedAnew.length === 0) return { folders: [...new Set(own)] };
  // Where nothing is shared, nobody needs to know.
  if (!data.isShared() || linkedAnew.some(({ newTitle }) => newTitle !== undefined && hasNamesake(newTitle, data))) {
    return {};
  }
  const linking = await data.foldersLinkingTo(linkedAnew.map(({ id }) => id));
  return linking ? { folders: [...new Set([...own, ...linking])] } : {};
}
