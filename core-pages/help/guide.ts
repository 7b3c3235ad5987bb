/*
 * Holds the text of the guide and turns it into one flat, ordered list of chapters. A record keyed
 * by chapter name carries title, group and markup; its key type joins the chapters of no page with
 * those of `PageChapter`, so type checking fails when one of them has no text or an unknown key is
 * added. When the module loads, `GUIDE` is built from that record: the key becomes the id, and
 * `CORE_PAGES` tells which page a chapter depends on. The help page then filters the list, shows
 * the markup, fills in the keys and feeds the list to its search. The details of the developer kit
 * are set into the plugins chapter while the record is built, so they are fixed text from then on.
 */
import { DEVELOPER_KIT } from "../../ui/plugins/settings/developer-kit";
import { CORE_PAGES, type PageChapter, type PageId } from "../../ui/records/workspace/core-pages";

/** A chapter of the guide. Its `h4` elements divide it. */
export interface GuideSection {
  /**
   * The key of the chapter in `CHAPTERS`, and so unique. It is more than a label:
   * `data-guide-goto` in the texts, the lists in `CORE_PAGES`, the page's `chapter` parameter, the
   * values of the chapter menu and the `sectionId` of a search result name a chapter by it.
   * Renaming one means changing the links and the `CORE_PAGES` entry as well. The links are plain
   * strings inside markup, which the compiler doesn't compare with the keys; the test does. At run
   * time an id that isn't in the list leaves the reader at the chapter that is open.
   */
  readonly id: string;
  /**
   * Plain text, unlike `html`. The help page draws it as the `h2` above the chapter, so the markup
   * doesn't repeat it and starts with its first paragraph. It also names the chapter in the menu,
   * in the list at the side and in the links at the foot, where an arrow is added: from “Tabs,
   * splits and sessions” the link back reads “← Quick start”. The search uses it as the label of
   * the chapter and as the start of the path of what lies inside it.
   */
  readonly title: string;
  /**
   * Chapters belong together when this text is exactly the same, so a different spelling would
   * make a second group. The groups stand in the order in which their first chapter comes. The
   * chapters of one group should follow each other in `CHAPTERS`: the lists gather them by group,
   * but the links to the chapter before and after go by the plain order, and the two would
   * disagree. A group exists through its chapters alone: “Learning” has just the flashcards, and
   * disappears where that chapter is left out. Like the title it is plain text, which is why
   * “Devices & settings” has a bare ampersand.
   */
  readonly group: string;
  /**
   * Markup that is set through `innerHTML`, so a literal ampersand or angle bracket has to be
   * written as an entity. Each `h4` must stand at the top level, as the page looks for headings
   * among the direct children. They are counted from 0: in the chapter on links, “To a heading or
   * a block” is `h:0` and “Show a note inside another” is `h:1`. A `kbd` with `data-action` is
   * left empty and gets the current keys; one with `data-keys` has its text replaced by the
   * formatted combination. Empty for `SHORTCUTS_ID`, whose content is built when it is shown.
   */
  readonly html: string;
  /** Chapters about a page that a build lacks are left out. */
  readonly needsPage?: PageId;
}

/** Filled from the keys that work now. */
export const SHORTCUTS_ID = "shortcuts";

/** What belongs to no single page. */
type GeneralChapter =
  | "quick-start"
  | "workspace"
  | "writing"
  | "long-notes"
  | "links"
  | "properties"
  | "files"
  | "locked-notes"
  | typeof SHORTCUTS_ID;

/**
 * In the order in which they are read. `CORE_PAGES` says which page each tells of. Text may name a key's action in
 * `<kbd data-action="…">`.
 */
const CHAPTERS: Readonly<Record<GeneralChapter | PageChapter, Omit<GuideSection, "id" | "needsPage">>> = {
  "quick-start": {
    title: "Quick start",
    group: "Getting started",
    html: `<p>Quimbel keeps your notes as plain Markdown files in a folder of your own, the vault. Other programs can read and change them at any time.</p>
<h4>Your first note</h4><p>Press <kbd data-action="new-note"></kbd>, give it a title and write. There is no save button: what you type is stored a moment later.</p>
<h4>Find everything</h4><p><kbd data-action="quick-open"></kbd> opens Quick Open: type a few letters of a note, a command or a setting.</p>
<h4>Notes from another program</h4><p>Open the folder in which they are: “Switch vault” in Quick Open leads to it. Their links, tags and properties work here, and the other program can go on using them. Read how you bring along your <a data-guide-goto="tasks">tasks</a> and <a data-guide-goto="journal">daily notes</a>.</p>
<h4>Where to go next</h4><p>Read about <a data-guide-goto="writing">writing</a>, <a data-guide-goto="links">links</a> and <a data-guide-goto="search">search</a>.</p>
<h4>More than notes</h4><p>Keep your notes <a data-guide-goto="sync">on several devices</a>, <a data-guide-goto="sharing">share a folder</a>, see the dates of <a data-guide-goto="calendar">your other calendars</a>, <a data-guide-goto="import-routines">import a table</a>, or add <a data-guide-goto="plugins">plugins</a>. Each has its place in the Settings, which the gear at the window’s lower left edge opens.</p>`,
  },
  workspace: {
    title: "Tabs, splits and sessions",
    group: "Getting started",
    html: `<p>Each thing you open has a tab. Drag a tab to an edge to see two things side by side, or use <kbd data-action="split-right"></kbd> and <kbd data-action="split-down"></kbd>.</p>
<h4>Without the mouse</h4><p><kbd data-action="next-part"></kbd> goes from the icons to the files, to the open pages, and to an Undo that is offered. In lists the arrow keys go from one to the next, and <kbd>Tab</kbd> passes them all. <kbd>Shift</kbd> <kbd>F10</kbd> opens the menu of a file, a folder or a tab. <kbd>Escape</kbd> and then <kbd>Tab</kbd> lead out of a text.</p>
<h4>Favourites</h4><p>The star at the window’s edge lists the notes and files that you keep at hand. Add the note in front with <kbd data-action="toggle-favourite"></kbd>, or from the menu of a tab or file.</p>
<h4>Saved sessions</h4><p><kbd data-action="save-session"></kbd> saves all tabs and splits under a name. Choose it in Favourites to return to it.</p>
<h4>Recent</h4><p>The clock lists what you opened lately, newest first.</p>`,
  },
  writing: {
    title: "Writing",
    group: "Writing",
    html: `<p>Notes are Markdown. What a mark means is shown as you write; the mark itself appears when the caret comes near.</p>
<h4>The slash menu</h4><p>Type <code>/</code> in a note for headings, lists, tables, columns, callouts, dates and templates.</p>
<h4>Select text</h4><p>A menu appears at the selection, with formats and highlights, and ways to move the text into a note of its own.</p>
<h4>Tables</h4><p><code>/table</code> inserts one. Its cells are edited in place.</p>
<h4>Spelling</h4><p>Hold <kbd>Shift</kbd> and right-click an underlined word to see how else it could be spelt.</p>`,
  },
  "long-notes": {
    title: "Long notes and mind maps",
    group: "Writing",
    html: `<p>The same note can be read as text, as an outline, or as a map of its headings: <kbd data-action="cycle-note-view"></kbd> or the menu in the note’s bar switches. Whatever you change in one is changed in the other.</p>
<h4>On the map</h4><p>Write with the keyboard alone: <kbd>Enter</kbd> adds a heading beside the selected one, <kbd>Shift</kbd> <kbd>Enter</kbd> one below it, and <kbd>F2</kbd> edits its name. <kbd>Tab</kbd> puts the selected heading below the one before it. Drag a heading to move its section; hold <kbd>Alt</kbd> to give it a place of its own.</p>
<h4>Show only what matters</h4><p>The funnel above a note narrows its text to a tag, a mention, highlights or callouts. Nothing is changed by that.</p>
<h4>Merge notes</h4><p>“Merge into another file…” in a note’s menu appends it to another one and puts it into the trash.</p>`,
  },
  links: {
    title: "Links",
    group: "Writing",
    html: `<p>Type <code>[[</code> and choose a note. When a note is renamed or moved, the links to it follow.</p>
<h4>To a heading or a block</h4><p>Add <code>#</code> behind the title to link to a heading, or <code>#^</code> for a block.</p>
<h4>Show a note inside another</h4><p><code>![[Title]]</code> shows its text in place.</p>
<h4>Open one by key</h4><p><kbd data-keys="Alt+Enter"></kbd> opens the link, tag or footnote at the caret. “Open link” is in the menu of <kbd>Shift</kbd> <kbd>F10</kbd>, too.</p>
<h4>Links that lead nowhere</h4><p>“Links without a note” in Quick Open lists them from all notes, and lets them lead to the note that was meant.</p>
<h4>Links to other programs</h4><p>The first press on such a link asks whether it may open that program. You can change your answer under Settings, General, Links to other apps.</p>`,
  },
  properties: {
    title: "Properties, types and tags",
    group: "Organising",
    html: `<p>The properties above a note’s text are its header: dates, choices, numbers, links to other notes. Add one with “Add property”.</p>
<h4>Types</h4><p>A type says where new notes of a kind go, which properties they have and how they look. Make your own under Settings, Types.</p>
<h4>Tags</h4><p>Write <code>#tag</code> in the text, or add it to the property Tags. Settings, Tags lists all of them, and renames one in every note at once.</p>
<h4>Templates</h4><p>Add the property <code>template</code> to a note and tick it. The note can then be inserted with <code>/template</code>, or be what a new note starts from. In its text, <code>{{title}}</code>, <code>{{date}}</code> and <code>{{time}}</code> are filled in, and you write on at <code>{{cursor}}</code>.</p>`,
  },
  search: {
    title: "Search",
    group: "Organising",
    html: `<p><kbd data-action="open-search"></kbd> searches the text of all notes. Words may stand anywhere; quotation marks keep them together.</p>
<h4>Narrow it down</h4><p><code>tag:work</code>, <code>type:task</code>, <code>path:Garden</code>, <code>due:today</code> and <code>has:status</code> look at tags, types, folders and properties. A minus sign leaves things out: <code>garden -winter</code>. The question mark beside the search field has more examples.</p>
<h4>Keep a search</h4><p>Save it as a view: it shows what it finds as a list, a table or cards, and follows your vault.</p>`,
  },
  files: {
    title: "Files and folders",
    group: "Organising",
    html: `<p>The panel at the left shows your folder as it is on the disk. Drag files to move them; the links to them follow.</p>
<h4>Versions</h4><p>Older versions of a note are kept, for as many days as you set under Settings, General. “History”, the clock above a note’s text, lists them and restores one.</p>
<h4>Trash</h4><p>What you delete lies in the Trash until you put it back. A folder can be deleted once it is empty.</p>
<h4>Backup</h4><p>Copy your folder to another disk now and then, with the hidden <code>.quimbel</code> in it, which holds History and Trash. Do so also if you sync.</p>
<h4>Other files</h4><p>PDFs, pictures, spreadsheets, documents and e-mails open here, too. Select words of a PDF and press “Highlight” to mark them.</p>`,
  },
  inbox: {
    title: "Inbox",
    group: "Organising",
    html: `<p>What you write without choosing a folder lies in the Inbox until you move it. <kbd data-action="quick-capture"></kbd> opens a new note there for a thought, above what you are doing.</p>`,
  },
  "import-routines": {
    title: "Import routines",
    group: "Organising",
    html: `<p>A list of customers, a bank’s statement or a reading log can become notes, and bring them up to date next week. Set up a routine for it under Settings, Import routines: “New routine” leads through five steps, and “Run” imports.</p>
<h4>How rows find their notes</h4><p>One column names the thing, such as a customer number or an ISBN. A row belongs to the note whose property has the same value. A row without a note makes one, if you tick “Create a new note when no note has this identity”.</p>
<h4>First you see it</h4><p>An import shows what it would change, row by row. Untick what you don’t want. Only then anything is written, and older versions of the notes are kept.</p>
<h4>What it reads</h4><p>Excel workbooks, and CSV files in UTF-8 or UTF-16. Numbers are written like <code>1234.56</code>, dates like <code>2025-12-31</code>.</p>`,
  },
  canvases: {
    title: "Canvases",
    group: "Organising",
    html: `<p>A canvas is a board without edges. Make one in the menu of a folder, and drag notes, pictures and other files onto it.</p>
<h4>Move around</h4><p>The wheel zooms to the pointer. Hold the space bar, or the middle button, and drag to move the view. A file in the panel at the left that lies on the canvas has a sign: press it to see it there, and twice to open it.</p>
<h4>Cards</h4><p>Press a card twice to write in its note. Its handles make it larger and begin arrows to other cards. <kbd>T</kbd> and <kbd>Enter</kbd> put a text on the canvas without the mouse. What is selected can be framed, arranged, piled and exported from the menu above it.</p>
<h4>Copy</h4><p><kbd data-keys="Mod+C">Ctrl+C</kbd> takes what is selected to another canvas, or into a note as links. Words, addresses and pictures that you copied elsewhere can be pasted on a canvas, too.</p>`,
  },
  drawings: {
    title: "Drawings",
    group: "Organising",
    html: `<p>A drawing is a page for shapes, strokes, text and pictures. Make one in the menu of a folder. <code>![[Title]]</code> shows it in a note.</p>`,
  },
  ink: {
    title: "Handwriting",
    group: "Organising",
    html: `<p>“New ink note” in the menu of a folder opens a ruled page. Write on it with a pen, or with the mouse. Each stroke is stored by itself, right after the pen leaves the page.</p>
<h4>Words stay words</h4><p>What you write flows like typed text: in a narrow window its lines wrap, and space that you insert moves what follows. “Draw” keeps a sketch where you put it.</p>
<h4>Change what is written</h4><p>Draw a loop around words to select them, then move, colour, link or bookmark them. The other end of the pen erases. <kbd data-keys="Mod+Z">Ctrl+Z</kbd> takes back the last stroke.</p>
<h4>Beside the page</h4><p>“Show notes &amp; backlinks” in the page’s menu opens a place for typed notes. <code>![[Title]]</code> shows the handwriting in another note.</p>`,
  },
  "locked-notes": {
    title: "Locked notes",
    group: "Organising",
    html: `<p>“Lock note…” in a note’s menu seals its text and properties on the disk. One password opens all your locked notes; nobody can restore it for you.</p>
<h4>Closed again</h4><p>They lock by themselves after some minutes without a key, which you choose under Settings, General. “Lock locked notes” in Quick Open does it at once.</p>
<h4>What stays readable</h4><p>The note’s title and the pictures in it. Search doesn’t look into locked notes.</p>`,
  },
  tasks: {
    title: "Tasks",
    group: "Planning",
    html: `<p>A task is a note with a status and a date. <kbd data-action="new-task-dialog"></kbd> makes one from anywhere, <kbd data-action="jump-to-tasks"></kbd> shows all of them.</p>
<h4>Boxes in a note’s text</h4><p>They stay in their note, and aren’t among the tasks. Select such lines, and choose “Extract” and “Lines to tasks” above them: each becomes a task for today, with a link in its place.</p>
<h4>Repeating tasks</h4><p>Give a task a rule under Repeat. When you complete it, it moves to its next date.</p>
<h4>Reminders</h4><p>Add the property Reminder to a task, and give it a time. Quimbel then reminds you of it, until it is done or put off.</p>`,
  },
  habits: {
    title: "Habits",
    group: "Planning",
    html: `<p>A habit is a note with a schedule. The Habits page shows the last days of each: press a day to say how it went.</p>
<h4>Change or pause one</h4><p>Press its name, then “Edit details”.</p>`,
  },
  journal: {
    title: "Journal",
    group: "Planning",
    html: `<p><kbd data-action="open-journal-today"></kbd> opens today’s note, <kbd data-action="open-journal-view"></kbd> the days in a row.</p>
<h4>Daily notes from another program</h4><p>Add the property Type to such a note, and choose Journal. Its day is the one in its title, such as <code>2026-12-30</code>, or in its property Date.</p>
<p>For a whole folder, search for <code>path:Daily</code>, or what it is called, and press “Save as Saved View”. There, right-click a row and choose “Select”, then “Select all” and “Set type…”.</p>`,
  },
  calendar: {
    title: "Calendar",
    group: "Planning",
    html: `<p><kbd data-action="open-calendar"></kbd> shows events, notes that have a Date, and tasks on the day on which they are due. Under Settings, General you choose the day on which weeks begin.</p>
<h4>Your other calendars</h4><p>Events from Google and Microsoft come through <a data-guide-goto="sync">your account</a>. “Connect a calendar” at the top of the Calendar, a chain in a small window, leads to the settings: choose “Connect”, allow it there, and tick the calendars that you want to see. Quimbel changes nothing in them.</p>
<h4>Notes on an event</h4><p>Each event that comes from there is a note, too. Open it and write below “Notes”: what you write stays when the event is moved.</p>`,
  },
  meals: {
    title: "Recipes and meals",
    group: "Planning",
    html: `<p>A recipe is a note of the type Recipe with the headings “Ingredients” and “Method”. Write it as you like, or import one from a web page, a text or a photo: Meals, Recipes, Import.</p>
<h4>Recipes among your notes</h4><p>Make a new recipe, open the note in which you have it, and choose “Merge into another file…” in the note’s menu. The text moves into the recipe, and links to the note lead there.</p>
<h4>Other amounts</h4><p>Above a recipe’s text you choose for how many people you cook, or how much you have of one ingredient. For that, the recipe has the property Servings. Your text stays as it is; “Save scaled copy” makes a new recipe.</p>
<h4>Plan the week</h4><p>Point at a day in Meals and press “Add”. Drag a meal to another day, or move it with <kbd>Ctrl</kbd> <kbd>Shift</kbd> and an arrow key. <kbd>Space</kbd> marks it as cooked. A good week can be saved as a menu and used again.</p>
<h4>Buy what is missing</h4><p>“Shopping list” adds up the ingredients of the planned meals, by aisle. Make it again after you changed the plan: ticks and your own lines stay.</p>
<h4>Cook</h4><p>“Cook” shows one step at a time in large letters and keeps the screen awake. The arrow keys or the space bar turn the pages, <kbd>T</kbd> starts the step’s timer, and <kbd>Escape</kbd> leads back to the note. Timers run on while you look at other steps and other recipes.</p>`,
  },
  flashcards: {
    title: "Flashcards",
    group: "Learning",
    html: `<p>A flashcard is a note with a front and a back. The Flashcards page asks each one again shortly before you would forget it.</p>`,
  },
  assistant: {
    title: "Assistant",
    group: "AI & automation",
    html: `<p><kbd data-action="ask-ai"></kbd> opens the assistant for the note in front. It needs an API key, which you enter under Settings, AI.</p>
<h4>What it is sent</h4><p>Your question, and what it has to read to answer it. Locked notes are never sent, nor those whose property Private is ticked.</p>
<h4>Words of other languages</h4><p>Select a word in a note and choose “Translate”. That needs the key of a translation service, under Settings, AI.</p>`,
  },
  sync: {
    title: "Sync",
    group: "Devices & settings",
    html: `<p>With an account, your notes are the same on all your devices. They are encrypted before they leave this one: the server can’t read them.</p>
<h4>The account server</h4><p>An account lives on a server, whose address you enter under Settings, Sync. Whoever runs the server tells it to you. It can also be one of your own.</p>
<h4>The first device</h4><p>Under Settings, Sync, choose “Create account”. Then “Choose or create a vault” and “Create new vault”. The new vault takes in what your folder holds, and the folder stays where it is.</p>
<h4>The passphrase</h4><p>It encrypts the vault. Keep it in a safe place: nobody can restore it for you. You can change it under Settings → Sync.</p>
<h4>Another device</h4><p>On your second computer, open an empty folder. Choose “Sign in” under Settings, Sync, then “Choose or create a vault”, and the vault. If the folder has files, you are asked whether to put both together.</p>
<h4>How it goes</h4><p>The dot above Help is green while everything is in sync. Press it for more.</p>`,
  },
  sharing: {
    title: "Sharing",
    group: "Devices & settings",
    html: `<p>Share a folder with others, who read it or write in it with you. All of you need an account whose e-mail address is confirmed, and your own vault has to <a data-guide-goto="sync">sync</a>.</p>
<h4>Share a folder</h4><p>Choose “Share…” in the folder’s menu, enter somebody’s e-mail address and press “Add”. The first time, it asks for your account’s password, too. Settings, Sharing lists what you share; “People…” shows who has it.</p>
<h4>Get a folder</h4><p>The first time, choose “Set up sharing” under Settings, Sharing. “Shared with me” lists what others offer: press “Accept”, then “Add to this device”. What was offered before you had set up sharing comes some minutes later, while the other’s Quimbel is open.</p>
<h4>Back to your own notes</h4><p>A shared folder opens as a vault of its own. “Switch vault”, beside the vault’s name above the files, leads from one to the other.</p>
<h4>What stays yours</h4><p>A note whose property Private is ticked isn’t shared. Whoever had it before keeps what they have. Settings, Sync names every file of a shared folder that stays with you, and why.</p>
<h4>Stop</h4><p>Press “People…” under Settings, Sharing, then “Stop sharing”. Everybody keeps the copy that they have, and gets nothing new.</p>`,
  },
  settings: {
    title: "Settings",
    group: "Devices & settings",
    html: `<p>Type what you look for into the search field of the Settings: “font”, “monday”, “api key”. A change takes effect at once.</p>
<h4>Light and dark</h4><p><kbd data-action="theme-light"></kbd> and <kbd data-action="theme-dark"></kbd> switch between the themes that you chose for day and night under Appearance.</p>
<h4>Keys</h4><p>Under Keyboard each action can get other keys.</p>`,
  },
  plugins: {
    title: "Plugins",
    group: "Extending Quimbel",
    html: `<p>Plugins add panels, commands and more. They lie in your vault, in <code>.quimbel/plugins</code>, and none runs before you have turned it on under Settings, Plugins. There you see what each may do.</p>
<h4>Ask for one</h4><p>Describe to the <a data-guide-goto="assistant">assistant</a> what you want, such as a chart of your run times, and it builds a small plugin.</p>
<h4>Add one</h4><p>Under Settings, Plugins, choose “Open folder”, and put the plugin’s folder there. It appears in the list. Press its switch, read what it may do, and choose “Approve and enable”.</p>
<h4>Write your own</h4><p>You need Node.js 20 or newer. Save the <a href="${DEVELOPER_KIT.downloadUrl}" download>kit for plugin authors</a>, unpack it, and open a terminal in its folder:</p>
<pre><code>${DEVELOPER_KIT.bootstrapCommand}
cd ../my-plugin
npm run build
npm run check</code></pre>
<p>That makes a plugin with a panel. The kit brings all that it needs, and examples to learn from.</p>
<h4>Try it</h4><p>Under Settings, Plugins, choose “Open folder”, make a folder <code>my-plugin</code> there, and copy what is in <code>dist</code> into it. Then turn on “My plugin” in the list: it gets a button in the sidebar.</p>
<h4>Let an assistant write it</h4><p>Assistants that write code can follow <a href="${DEVELOPER_KIT.skillUrl}" download>these instructions</a>.</p>`,
  },
  [SHORTCUTS_ID]: { title: "Keyboard shortcuts", group: "Reference", html: "" },
};

/**
 * `Object.entries` gives keys such as these in the order in which they are written, so the order
 * of the record is the order of reading: it decides which chapter opens first and which ones the
 * links at the foot lead to. A key that looks like a whole number would break this, since
 * JavaScript puts such keys first. The list is built once and holds the chapters of all pages,
 * whether or not a build has them; leaving some out is up to the help page when it is mounted.
 */
export const GUIDE: readonly GuideSection[] = Object.entries(CHAPTERS).map(([id, chapter]) => {
  // The first page whose `guide` list names this chapter; if two pages named it, the later one
  // would have no effect. Chapters such as “writing”, which belong to no page, find nothing and
  // give `undefined`. The cast is for the types alone: `Object.entries` has turned the key into a
  // plain `string`, while `includes` on a list of literal names accepts just those names.
  const page = CORE_PAGES.find(({ guide }) => (guide as readonly string[]).includes(id));
  // Spreading `undefined` adds nothing, so a chapter without a page has no `needsPage` at all, and
  // the help page's filter keeps it in each build. “quick-start” becomes an object of id, title,
  // group and html; “tasks” gets the id of its page besides. The spread of the chapter can't
  // overwrite the id, because the type of the record omits both `id` and `needsPage`. Each result
  // is a new object, and the record stays as it was.
  return { id, ...chapter, ...(page && { needsPage: page.id }) };
});
