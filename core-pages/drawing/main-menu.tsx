import type { DrawingComponent } from "../../ui/vault/drawing/component";

export interface DrawingMainMenuProps {
  readonly component: DrawingComponent;
  readonly placeShortcut: string;
  onPlaceNote(): void;
}

/** The menu of the drawing component, with what only this application can do on top. */
export function DrawingMainMenu({ component, placeShortcut, onPlaceNote }: DrawingMainMenuProps) {
  const { MainMenu } = component;
  const items = MainMenu.DefaultItems;
  return (
    <MainMenu>
      <MainMenu.Item icon={<NewNoteIcon />} shortcut={placeShortcut} onSelect={onPlaceNote}>
        Place new note…
      </MainMenu.Item>
      <MainMenu.Separator />
      <items.LoadScene />
      <items.SaveToActiveFile />
      <items.Export />
      <items.SaveAsImage />
      <items.SearchMenu />
      <items.Help />
      <items.ClearCanvas />
      <MainMenu.Separator />
      <MainMenu.Group title="Excalidraw links">
        <items.Socials />
      </MainMenu.Group>
      <MainMenu.Separator />
      <items.ToggleTheme />
      <items.ChangeCanvasBackground />
    </MainMenu>
  );
}

/** A page with a folded corner, two lines of text and a plus sign. */
function NewNoteIcon() {
  return (
    <svg
      width="18"
      height="18"
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.75"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      <path d="M8 6V4a1 1 0 0 1 1-1h7l4 4v13a1 1 0 0 1-1 1H9a1 1 0 0 1-1-1v-2" />
      <path d="M16 3v4h4" />
      <path d="M12 12h5M12 16h5" />
      <path d="M5 9v6M2 12h6" />
    </svg>
  );
}
