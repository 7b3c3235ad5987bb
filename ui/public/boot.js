// Puts the chosen theme and the words of the last note on the page before anything is drawn. Plain and alone, because
// whatever loads later comes after the first frame; the theme presets of the interface kit say the same.
(() => {
  const light = { light: "#ffffff", "basic-light": "#ffffff", "paper-ink": "#f7f0e3", studio: "#f4f6ff" };
  const dark = { dark: "#1a1a2e", "basic-dark": "#1a1a2e", "forest-night": "#10251d" };
  let id = null;
  try {
    id = localStorage.getItem("theme");
  } catch {
    // Without storage the window wears the default.
  }
  const stored = id;
  if (id === null) id = "paper-ink";
  if (!Object.hasOwn(light, id) && !Object.hasOwn(dark, id)) id = "dark";
  const root = document.documentElement;
  if (Object.hasOwn(light, id)) root.setAttribute("data-theme", "light");
  else root.removeAttribute("data-theme");
  if (id === "dark" || id === "light") root.removeAttribute("data-theme-preset");
  else root.setAttribute("data-theme-preset", id);
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", light[id] ?? dark[id]);

  let words = null;
  const kept = document.getElementById("kept-words");
  try {
    words = JSON.parse(kept?.textContent ?? "null");
  } catch {
    // The note follows soon.
  }
  kept?.remove();
  // The host alone knows which vault it is about to open.
  if (!words?.vault || words.vault !== root.dataset.vault || words.theme !== stored) return;
  const place = ([left, top, width, height]) =>
    `left:${left}px;top:${top}px;width:${width}px;height:${height}px;line-height:${height}px;`;
  const page = document.createElement("div");
  page.id = "first-words";
  page.style.cssText = place(words.page);
  page.style.backgroundColor = words.paper;
  // The note itself is about to come, for those who read or search with other means.
  page.ariaHidden = "true";
  for (const [style, where, text] of words.parts) {
    const part = document.createElement("span");
    // Letters take the width that their font gives them.
    part.style.cssText = place(where) + (text === "" ? "" : "width:max-content;") + words.styles[style];
    part.textContent = text;
    page.append(part);
  }
  // The body isn't there yet, and the first frame may come before its end.
  root.append(page);
  const follow = () => {
    page.hidden = innerWidth !== words.room[0] || innerHeight !== words.room[1];
    if (!page.isConnected) removeEventListener("resize", follow);
  };
  follow();
  addEventListener("resize", follow);
})();
