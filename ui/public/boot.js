// Puts the chosen theme on the page before anything is drawn. Plain and alone, because whatever loads later
// comes after the first frame; the theme presets of the interface kit say the same.
(() => {
  const light = { light: "#ffffff", "basic-light": "#ffffff", "paper-ink": "#f7f0e3", studio: "#f4f6ff" };
  const dark = { dark: "#1a1a2e", "basic-dark": "#1a1a2e", "forest-night": "#10251d" };
  let id = null;
  try {
    id = localStorage.getItem("theme");
  } catch {
    // Without storage the window wears the default.
  }
  if (id === null) id = "paper-ink";
  if (!Object.hasOwn(light, id) && !Object.hasOwn(dark, id)) id = "dark";
  const root = document.documentElement;
  if (Object.hasOwn(light, id)) root.setAttribute("data-theme", "light");
  else root.removeAttribute("data-theme");
  if (id === "dark" || id === "light") root.removeAttribute("data-theme-preset");
  else root.setAttribute("data-theme-preset", id);
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", light[id] ?? dark[id]);
})();
