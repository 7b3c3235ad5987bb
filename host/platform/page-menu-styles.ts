/** Colours, type and measures are the theme's; the fallbacks serve until the interface has set them. */
export const MENU_STYLES = `
:host {
  color: var(--color-text, CanvasText);
  font: var(--weight-regular, 400) var(--text-sm, 0.8125rem) / var(--leading-ui, 1.45) var(--font-ui, system-ui, sans-serif);
}
:host([popover]) {
  position: fixed;
  inset: auto;
  margin: 0;
  padding: 0;
  border: 0;
  overflow: visible;
  background: none;
}
[role="menu"] {
  box-sizing: border-box;
  min-width: 11rem;
  max-height: calc(100vh - 8px);
  padding: var(--space-1, 0.25rem);
  overflow: auto;
  border: var(--line, 1px) solid var(--color-border, GrayText);
  border-radius: var(--radius-lg, 11px);
  outline: none;
  background: var(--color-raised, Canvas);
  box-shadow: var(--shadow-dropdown, 0 8px 24px rgb(0 0 0 / 18%));
  user-select: none;
}
[role="menuitem"] {
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: var(--space-6, 1.5rem);
  min-height: var(--control-sm, 1.625rem);
  padding: var(--space-half, 0.125rem) var(--space-2, 0.5rem);
  border-radius: var(--radius-md, 7px);
  outline: none;
  white-space: nowrap;
}
[role="menuitem"]:focus,
[role="menuitem"][aria-expanded="true"] {
  background: var(--color-hover, rgb(128 128 128 / 16%));
}
[role="menuitem"]:focus-visible {
  box-shadow: inset 0 0 0 var(--focus-width, 2px) var(--color-focus, Highlight);
}
[role="menuitem"][aria-disabled="true"],
small {
  color: var(--color-text-muted, GrayText);
}
small {
  font-size: var(--text-xs, 0.75rem);
}
hr {
  height: var(--line, 1px);
  margin: var(--space-1, 0.25rem) var(--space-2, 0.5rem);
  border: 0;
  background: var(--color-border, GrayText);
}
button {
  display: grid;
  place-content: center;
  gap: 3px;
  width: var(--control-md, 2rem);
  height: var(--control-md, 2rem);
  padding: 0;
  border: 0;
  border-radius: var(--radius-md, 7px);
  background: none;
  color: inherit;
}
button:hover {
  background: var(--color-hover, rgb(128 128 128 / 16%));
}
button:focus-visible {
  outline: var(--focus-width, 2px) solid var(--color-focus, Highlight);
  outline-offset: -2px;
}
i {
  width: 14px;
  height: 1.5px;
  border-radius: 1px;
  background: currentColor;
}
`;
