/*
 * Answers for a vault path which shared folder it belongs to, and what the share behind that
 * folder knows of it. Routes come from a stored document through `replace`, holdings from a share
 * that is open through `setHoldings`; a question finds the innermost route, and by its share id
 * the holdings. Without holdings the answer is mostly no or null, or undefined where the caller
 * has to know that nobody can tell yet. Some of these questions are remembered, so that listeners
 * hear of it when holdings come.
 */
import { isInFolder, isMarkdownPath } from "../../../shared/fs/paths";
import { compareText, jsonEqual } from "../../../shared/json/values";
import { COMPANION_ENDINGS } from "../../records/files/companions";
import type { MovedFile, NewFile, NoteMovedOut, SeenFile, Underway } from "../../records/sync/apply";
import type {
  FileTraits,
  LeftShare,
  SecretFile,
  ShareHoldings,
  ShareRoute,
  ShareRouteTable,
} from "../../records/sync/share-routes";
import { pathBesideNote } from "../../vault/data-layer/vault-files";
import { noteBeside } from "../../vault/fs/classification";
import { refusalOfSharedName } from "../../vault/fs/share-admission";
import { parseOwnerShares } from "./owner-shares";

/** Nothing is routed until `replace` is given what the vault remembers of its shares. */
export function createShareRouteTable(): ShareRouteTable {
  return new RouteTable();
}

/** What is known of a share that can't be opened. */
export const NO_HOLDINGS: ShareHoldings = {
  // A share with these counts as open: its id is in the map, so `isOpening` and `closedFolders`
  // leave it out.
  holds: () => false,
  hasLike: () => false,
  hasMovedHere: async () => false,
  numberOf: async () => null,
  joinMoved: async () => false,
  bringBackMoved() {},
  placeOf: () => null,
  refused: () => false,
  isUndecided: () => false,
  isSecret: () => false,
  writtenBeside: () => [],
  asksAbout: () => false,
  makeWay() {},
  refuses: async () => false,
  sharedContent: async () => null,
  sharedHash: async () => null,
  isOutdated: () => false,
  isTakenBack: () => false,
  wasDeletedHere: () => false,
  wasPublishedSince: () => false,
  underway: () => null,
  holdBack() {},
  isChanging: () => false,
};

class RouteTable implements ShareRouteTable {
  /** The innermost folder first. */
  private current: readonly ShareRoute[] = [];
  /**
   * By share id. A missing entry means that the share isn't open, which is something else than
   * holdings that say no.
   */
  private readonly holdings = new Map<string, ShareHoldings>();
  private refused: ReadonlySet<string> = new Set();
  /** Of these, somebody has heard since then that a share has them: it may have been about to refuse what lies there now. */
  private readonly carriedSince = new Set<string>();
  private readonly listeners = new Set<(places: readonly string[]) => void>();
  /** Somebody has asked what a share has that wasn't open yet. */
  private isAwaited = false;

  routes(): readonly ShareRoute[] {
    return this.current;
  }

  get hasRoutes(): boolean {
    return this.current.length > 0;
  }

  routeFor(path: string): ShareRoute | null {
    // Takes the first match, which is the innermost folder only because the longest paths come
    // first: with F and F/In shared, F/In/a.md finds F/In. A shared folder isn't inside itself,
    // but may be inside another one.
    return this.current.find(({ sourcePath }) => path !== sourcePath && isInFolder(path, sourcePath)) ?? null;
  }

  /**
   * While the share isn't open, each name that may travel counts as routed, since nobody can say
   * yet what the share refuses.
   */
  isShareRouted(path: string): boolean {
    const route = this.routeFor(path);
    if (!route || route.state === "moving-out" || !mayTravel(route, path)) return false;
    const holdings = this.holdings.get(route.shareSpaceId);
    if (holdings?.refused(path)) return false;
    // This yes contradicts what listeners heard last. It is kept so that `setRefused` tells them
    // once more, even if the set of refused paths stays the same.
    if (holdings && (this.refused.has(path) || this.refused.has(noteBeside(path)))) this.carriedSince.add(path);
    return true;
  }

  holds(path: string, isHere: boolean): boolean {
    return this.holdingsFor(path)?.holds(path, isHere) ?? false;
  }

  hasLike(path: string, file: FileTraits): boolean {
    return this.holdingsFor(path)?.hasLike(file) ?? false;
  }

  async hasMovedOn(file: MovedFile): Promise<boolean> {
    const own = this.holdingsFor(file.from);
    for (const share of this.holdings.values()) {
      // The same share may have other folders.
      if (await share.hasMovedHere(file, share === own ? file.from : undefined)) return true;
    }
    return false;
  }

  async numberOf(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null> {
    for (const holdings of this.holdings.values()) {
      const number = await holdings.numberOf(path, noteId, seen);
      if (number !== null) return number;
    }
    return null;
  }

  async joinMoved(note: NoteMovedOut): Promise<boolean | undefined> {
    // False or undefined equals no holdings in the map, so then no share is given the old path.
    const own = note.isFromShare && this.holdingsFor(note.from);
    for (const share of this.holdings.values()) {
      if (await share.joinMoved(note, share === own ? note.from : undefined)) return true;
    }
    // A share that isn't open may be the one that has the note, so the answer is undefined instead
    // of false.
    const isClosed = this.current.some(({ shareSpaceId }) => !this.holdings.has(shareSpaceId));
    this.isAwaited ||= isClosed;
    return isClosed ? undefined : false;
  }

  bringBackMoved(file: string): void {
    for (const holdings of this.holdings.values()) holdings.bringBackMoved(file);
  }

  async sharedContent(path: string | null, file?: string, left?: LeftShare): Promise<Uint8Array | null> {
    // Without a path every open share is asked, otherwise only that of the path's folder, which
    // may be undefined.
    const holdings = path === null ? this.holdings.values() : [this.holdingsFor(path)];
    for (const share of holdings) {
      const bytes = await share?.sharedContent(path, file, left);
      // An empty file is found as well, for an array without bytes is still truthy.
      if (bytes) return bytes;
    }
    return null;
  }

  async sharedHash(path: string, file: string): Promise<string | null> {
    return (await this.holdingsFor(path)?.sharedHash(path, file)) ?? null;
  }

  isOutdated(file: string, contentHash?: string): boolean | undefined {
    return anySays(this.holdings.values(), (share) => share.isOutdated(file, contentHash));
  }

  isTakenBack(path: string, file: string): boolean {
    return this.holdingsFor(path)?.isTakenBack(path, file) ?? false;
  }

  wasDeletedHere(path: string, file: string, contentHash?: string): boolean {
    return this.holdingsFor(path)?.wasDeletedHere(path, file, contentHash) ?? false;
  }

  wasPublishedSince(file: string, time: number): boolean {
    return [...this.holdings.values()].some((share) => share.wasPublishedSince(file, time));
  }

  underway(file: string): Underway | null {
    return firstKnown(this.holdings.values(), (share) => share.underway(file));
  }

  async refuses(path: string, bytes: Uint8Array): Promise<boolean> {
    const holdings = this.holdingsFor(path);
    // The no below holds only for now. Remembering the question makes the next `setHoldings` call
    // the listeners even if nothing is refused, so that they can ask again.
    this.isAwaited ||= !holdings;
    return (await holdings?.refuses(path, bytes)) ?? false;
  }

  isUndecided(path: string, contentHash: string): boolean {
    if (this.routeFor(path)?.state === "moving-out") return false;
    return this.holdingsFor(path)?.isUndecided(path, contentHash) ?? false;
  }

  isSecret(path: string): boolean {
    return this.holdingsFor(path)?.isSecret(path) ?? false;
  }

  writtenBeside(file: NewFile): readonly string[] {
    return [...this.holdings.values()].flatMap((share) => share.writtenBeside(file));
  }

  asksAbout(conflictId: string, report: string): boolean {
    return this.holdingsFor(report)?.asksAbout(conflictId, report) ?? false;
  }

  makeWay(path: string, file: SecretFile | null): void {
    const holdings = this.holdingsFor(path);
    this.isAwaited ||= !holdings && file !== null;
    holdings?.makeWay(path, file);
  }

  placeOf(path: string, noteId: string | null, file?: string): string | null | undefined {
    // Two shares may have given two files of one name the same number.
    for (const holdings of new Set([this.holdingsFor(path), ...this.holdings.values()])) {
      // The set begins with the share of the path's own folder and keeps it there when the others
      // are added, so it is asked first and only once.
      const place = holdings?.placeOf(path, noteId, file) ?? null;
      if (place !== null) return place;
    }
    const route = this.routeFor(path);
    // Undefined means that a share may know the place once it is open. A name that can't travel
    // gets null at once.
    const isClosed = route !== null && mayTravel(route, path) && !this.holdingsFor(path);
    this.isAwaited ||= isClosed;
    return isClosed ? undefined : null;
  }

  holdBack(path: string): void {
    const holdings = this.holdingsFor(path);
    this.isAwaited ||= !holdings;
    holdings?.holdBack(path);
  }

  isChanging(path: string | null): boolean {
    // A share that isn't open counts as busy, since nobody knows what it has left to do. An open
    // one counts only for a folder that moves out.
    const isBusy = ({ state, shareSpaceId }: ShareRoute) => {
      const holdings = this.holdings.get(shareSpaceId);
      return !holdings || (state === "moving-out" && holdings.isChanging(null));
    };
    if (path === null) return this.current.some(isBusy);
    // For a single path a closed share matters only if its folder moves out; elsewhere the answer
    // is no.
    const route = this.routeFor(path);
    if (route?.state !== "moving-out" || !mayTravel(route, path)) return false;
    return this.holdings.get(route.shareSpaceId)?.isChanging(path) ?? true;
  }

  hasCaughtUp(path: string): boolean {
    // Compared with false on purpose: without holdings the value is undefined, and that must not
    // pass for having caught up.
    return this.holdingsFor(path)?.isChanging(null) === false;
  }

  isOpening(): boolean {
    const isOpening = !this.current.every(({ shareSpaceId }) => this.holdings.has(shareSpaceId));
    this.isAwaited ||= isOpening;
    return isOpening;
  }

  closedFolders(): readonly string[] {
    return this.current.flatMap((route) => (this.holdings.has(route.shareSpaceId) ? [] : [route.sourcePath]));
  }

  /**
   * Undefined both for a path in no share and for a share that isn't open. Who has to tell these
   * apart asks `routeFor` too.
   */
  private holdingsFor(path: string): ShareHoldings | undefined {
    return this.holdings.get(this.routeFor(path)?.shareSpaceId ?? "");
  }

  setHoldings(shareSpaceId: string, holdings: ShareHoldings | null): void {
    if (!holdings) {
      this.holdings.delete(shareSpaceId);
      return;
    }
    this.holdings.set(shareSpaceId, holdings);
    // Read and cleared before anybody is told, because listeners may ask at once about another
    // share that isn't open, and that question must last.
    const { isAwaited, refused } = this;
    this.isAwaited = false;
    // While it wasn't open, nobody could tell what it doesn't take.
    if (isAwaited || refused.size > 0) this.tell([...refused].flatMap(withCompanions));
  }

  replace(document: unknown): boolean {
    const next = routesIn(document);
    if (jsonEqual(next, this.current)) return false;
    // A folder that was shared and now moves out is in both lists below, so listeners get it
    // twice. One that is newly shared is in neither.
    const isShared = ({ state }: ShareRoute) => state !== "moving-out";
    const isGivenBack = ({ state }: ShareRoute) => state === "moving-out";
    // What a share has let go of is the vault's again. What it takes over, the vault knows.
    const places = [
      ...foldersOnlyIn(this.current.filter(isShared), next.filter(isShared)),
      ...foldersOnlyIn(next.filter(isGivenBack), this.current.filter(isGivenBack)),
    ];
    // Set before anybody is told, so that a listener who asks gets answers from the new routes.
    this.current = next;
    this.tell(places);
    return true;
  }

  setRefused(paths: readonly string[]): boolean {
    const [before, now] = [this.refused, new Set(paths)];
    // Has to be read before the set is emptied. A path that the share still takes is left out,
    // since what was said of it holds.
    const carried = [...this.carriedSince].filter((path) => this.holdingsFor(path)?.refused(path));
    this.carriedSince.clear();
    const isNews = (path: string) => before.has(path) !== now.has(path);
    // Paths that left count as well as those that joined: from a, b to b, c the news is a and c,
    // and b only if it was carried since.
    const changed = [...new Set([...before, ...now].filter(isNews)), ...carried];
    if (changed.length === 0) return false;
    this.refused = now;
    this.tell(changed.flatMap(withCompanions));
    return true;
  }

  onChange(listener: (places: readonly string[]) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private tell(places: readonly string[]): void {
    // Goes over a copy, so that listeners who come or go meanwhile change nothing in this round.
    for (const listener of [...this.listeners]) listener(places);
  }
}

/** Whether any of them says so; undefined if one can't tell. */
export function anySays<T>(all: Iterable<T>, says: (one: T) => boolean | undefined): boolean | undefined {
  // Everybody is asked, even after a yes. No and undefined give undefined, yes and undefined give
  // yes, and nobody at all gives no.
  const answers = [...all].map(says);
  return answers.includes(true) || (answers.includes(undefined) ? undefined : false);
}

/** What the first of them says that can tell. */
export function firstKnown<T, Answer>(all: Iterable<T>, says: (one: T) => Answer | null): Answer | null {
  for (const one of all) {
    const answer = says(one);
    if (answer !== null) return answer;
  }
  return null;
}

function foldersOnlyIn(routes: readonly ShareRoute[], others: readonly ShareRoute[]): string[] {
  const folders = new Set(others.map(({ sourcePath }) => sourcePath));
  return routes.flatMap(({ sourcePath }) => (folders.has(sourcePath) ? [] : [sourcePath]));
}

/** What stands beside a note goes where the note goes. */
function withCompanions(path: string): string[] {
  const endings = isMarkdownPath(path) ? Object.values(COMPANION_ENDINGS) : [];
  return [path, ...endings.map((ending) => pathBesideNote(path, ending))];
}

/** Whether the share can have a file of such a name. */
function mayTravel({ sourcePath }: ShareRoute, path: string): boolean {
  // The name is judged as the share sees it. One more than the length takes the slash along, so
  // F/In/a.md in F becomes In/a.md.
  return refusalOfSharedName(sourcePath === "" ? path : path.slice(sourcePath.length + 1)) === null;
}

function routesIn(document: unknown): readonly ShareRoute[] {
  const routes = Object.entries(parseOwnerShares(document).spaces).flatMap(([shareSpaceId, { roots }]) =>
    Object.entries(roots).map(([rootScopeId, { sourcePath, route: state }]) => ({
      ...{ shareSpaceId, rootScopeId, state },
      sourcePath: sourcePath.normalize("NFC"),
    })),
  );
  // `routeFor` relies on the longest path coming first. Comparing the text settles equal lengths,
  // so that another order in the document isn't taken for a change by `replace`.
  return routes.sort((a, b) => b.sourcePath.length - a.sourcePath.length || compareText(a.sourcePath, b.sourcePath));
}
