/** What the drawing component says of its elements with every movement of the pointer. */
export interface WatchedElement {
  readonly id: string;
  /** Moves with every change of an element, which may otherwise stay the same object. */
  readonly version: number;
  readonly versionNonce: number;
}

const SAVED_SETTINGS = ["viewBackgroundColor", "gridSize", "gridStep", "gridModeEnabled"] as const;

/** Tells changes of a drawing from all the other things that its component reports, without looking at the drawing. */
export class SceneWatch {
  private elements: readonly WatchedElement[] = [];
  private versions: readonly number[] = [];
  private files: object = {};
  private settings: readonly unknown[] = [];

  /** Takes a state as seen. */
  see(elements: readonly WatchedElement[], appState: object, files: object): void {
    this.elements = [...elements];
    this.versions = elements.map(versionOf);
    this.files = files;
    this.settings = settingsOf(appState);
  }

  /** Takes pictures as seen that nobody has added. */
  seeFiles(files: object): void {
    this.files = files;
  }

  /** Whether the drawing is another than the one seen last. Then this one is taken as seen. */
  hasChanged(elements: readonly WatchedElement[], appState: object, files: object): boolean {
    const isSame =
      elements.length === this.elements.length &&
      elements.every((element, index) => {
        return element.id === this.elements[index]!.id && versionOf(element) === this.versions[index];
      }) &&
      (files === this.files || Object.keys(files).length === Object.keys(this.files).length) &&
      settingsOf(appState).every((setting, index) => setting === this.settings[index]);
    if (!isSame) this.see(elements, appState, files);
    return !isSame;
  }
}

/** Both numbers in one: the nonce has 31 bits, and a drawing that was changed elsewhere may have the same version. */
function versionOf({ version, versionNonce }: WatchedElement): number {
  return version * 2 ** 31 + versionNonce;
}

function settingsOf(appState: object): unknown[] {
  return SAVED_SETTINGS.map((name) => (appState as Readonly<Record<string, unknown>>)[name]);
}
