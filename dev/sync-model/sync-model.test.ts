/*
 * Plays runs of several devices against the sync variants and looks at what is wrong with them
 * afterwards. There are two ways to get a run: playSeed makes one from a seed, and a failing one
 * is shrunk before it is printed, while play takes a setup and a fixed list of steps. A step is
 * the index of a device, the name of an action and a number, and its place in the list belongs to
 * the case as much as its content. Each fixed case expects problem to be null and gives the log of
 * the run to the assertion as its message. The first test turns this round with an engine that has
 * to lose a word, so that a search that finds nothing would be noticed.
 */
import { expect, it } from "vitest";
import { playSeed, printCase, shrink } from "./campaign";
import { vaultSync } from "./create-engine";
import { folderSync, ownerSync, readersSync, shareSync, stoppingSync } from "./create-share-engine";
import type { ModelSync } from "./engine";
import { LastOneWins } from "./last-one-wins";
import { play, type RunSetup, type Step } from "./run";

// The search is itself put to the test here: if it found nothing in an engine that loses words,
// the green tests below would say little. There are three parts: look for a seed with a lost word,
// shrink its failure, and play the same seed again to see the same result. The last part matters
// to whoever gets a failure from the campaign below, since a seed that came to another end each
// time couldn't be followed up.
it("says which words an engine loses in which the last one wins, and how little it takes", async () => {
  // The spread keeps whatever else vaultSync carries and exchanges createEngine alone, so this
  // differs from the one-person row of the campaign below in nothing but its engine. The order
  // counts: with createEngine before the spread, the one of vaultSync would take its place again,
  // and the loop would look for a lost word in the engine that must not lose any.
  const create: ModelSync = { ...vaultSync, createEngine: (ports) => new LastOneWins(ports) };
  // Counts from 1, as the campaign does. After the loop it stands one past the hit, because seed++
  // hands over the old value first: if seed 3 is the first to lose a word, this is 4 by then. The
  // replay at the end therefore takes failure.seed and not this variable.
  let seed = 1;
  // Null is the state before the first run as well as the answer for a seed that shows no failure.
  // The loop can't end while it is null, and the compiler follows that through the optional chain,
  // so shrink and failure.seed need no check of their own.
  let failure = null;
  // One condition covers three reasons for another round: no failure, a failure without a problem
  // text, and a problem of another kind. In the first round null gives undefined, whose negation
  // is true, so seed 1 is played. A text that begins like "lost w7_" makes startsWith true and
  // ends the loop. Nothing else ends it, so the test rests on LastOneWins losing a word for some
  // seed.
  while (!failure?.result.problem?.startsWith("lost w")) failure = await playSeed(create, seed++, 40);
  // From here on result and steps are those of the shrunk case, while the last assertion goes back
  // to failure, as the seed gave it. The two must not be mixed up: the replay plays the whole seed
  // again, and its result belongs beside the unshrunk one.
  const { result, steps } = await shrink(create, failure);
  // A case can change its nature as it gets shorter, so the shrunk one has to be about a lost word
  // still. The pattern asks for more than the loop does, namely digits and an underscore after the
  // w: "lost w12_" passes, whereas a text like "lost words" would end the loop and then fail here.
  expect(result.problem).toMatch(/^lost w\d+_/);
  // At most 7 steps may be left. This is about shrink and not about the engine: if it stopped
  // taking steps out, the assertion above would still hold, and only this one would tell that the
  // cases it hands to people have become too long to follow.
  expect(steps.length).toBeLessThan(8);
  // The same steps lead to the same end.
  expect((await playSeed(create, failure.seed, 40))?.result).toEqual(failure.result);
});

// The columns are the end of the title, the sync variant, the number of seeds and the habits. That
// makes 12 runs for one person and 6 for each of the other four rows, 36 in all. shareSync has two
// rows that differ in hasPrivateNotes alone, so a failure in only one of them already says whether
// private notes have a part in it. folderSync and stoppingSync have no row; in this test file they
// are played with fixed steps.
it.each([
  ["of one person", vaultSync, 12, {}],
  ["of several people who share a folder", shareSync, 6, {}],
  ["of several people who share a folder with private notes", shareSync, 6, { hasPrivateNotes: true }],
  ["of people who may only read a shared folder for a while", readersSync, 6, { hasReaders: true }],
  ["of somebody who begins to share a vault", ownerSync, 6, {}],
])("loses nothing, whatever happens on the devices %s at once", async (_, sync, seeds, habits) => {
  // Both ends count, so 6 means the seeds 1 to 6, and they are the same at each start. Every run
  // is awaited before the next begins. That matters to whatever goes through onStillPlatform,
  // which puts its own timers and console into globalThis for as long as its work lasts: if a
  // second call began during a first one and outlasted it, it would put the first one's
  // replacements back for good.
  for (let seed = 1; seed <= seeds; seed += 1) {
    // The answer is null for a run without a failure. Otherwise the failure is shrunk before
    // anybody sees it, and printCase makes the message from what is left. expect.fail throws, so
    // the row ends there: if seed 3 of 6 fails, 4 to 6 aren't played, and they may hold failures
    // of their own that show only once 3 passes.
    const failure = await playSeed(sync, seed, 40, habits);
    if (failure) expect.fail(printCase(await shrink(sync, failure)));
  }
});

// Cases for vaultSync, each with its title, its setup and its steps; the type argument holds every
// row to that order, on which the callback relies. The first number of a step counts the devices
// from 0, so with devices: 2 it is 0 or 1. A step that is left out, moved or given another number
// makes another run, which may pass without coming near what the title says. To change a row is
// therefore to give up the case it stands for, even if the test stays green.
it.each<readonly [string, RunSetup, readonly Step[]]>([
  [
    "a conflict that is no more when its device goes on leaves no report",
    { devices: 3 },
    [
      [0, "create", 1342910068],
      [0, "rest", 1079437966],
      [2, "remove", 729439414],
      [2, "pause", 1865936189],
      [1, "create", 379076940],
      [2, "fault", 741758574],
      [2, "choose", 60113436],
      [0, "disconnect", 1479281965],
      [1, "remove", 1879129907],
      [2, "swap", 1713255483],
    ],
  ],
  [
    "a note stays until somebody has said which of two values they meant, also when another device deletes it",
    { devices: 2 },
    [
      [1, "rest", 1935017827],
      [0, "create", 2043450509],
      [0, "edit", 2096427472],
      [1, "retouch", 1048820078],
      [1, "work", 1636290456],
      [0, "fault", 441237655],
      [1, "set", 149445489],
      [1, "delete", 2064487954],
      [0, "set", 2017877340],
    ],
  ],
  [
    "a note that two devices have begun with the same text is one note, and no conflict",
    { devices: 3 },
    [
      [0, "create", 2073567787],
      [0, "move", 999521559],
      [0, "remove", 1072104984],
      [2, "create", 1413789787],
      [2, "remove", 1176892299],
    ],
  ],
  [
    "a file arrives that a program has changed without another size or time",
    { devices: 2 },
    [
      [0, "kill", 849731911],
      [0, "create", 91534971],
      [1, "work", 1776200262],
      [0, "rest", 768767182],
      [0, "retouch", 339574817],
    ],
  ],
  [
    "a file takes the place of a folder on every device",
    { devices: 2 },
    [
      [0, "create", 1256645131],
      [0, "rest", 473025545],
      [0, "flatten", 1299886153],
    ],
  ],
  [
    "a file takes the place of a folder into which somebody else has just put one",
    { devices: 3 },
    [
      [2, "create", 656372640],
      [2, "create", 591338351],
      [0, "create", 2005663863],
      [0, "create", 1668856259],
      [2, "flatten", 793065477],
    ],
  ],
  [
    "there is a report about a note whose name has no room for the report's ending",
    { devices: 3 },
    [
      [1, "createLong", 873280943],
      [0, "rest", 2029651759],
      [0, "retouch", 551044848],
      [2, "delete", 247411696],
    ],
  ],
  [
    "two values of one property stop no note",
    { devices: 3 },
    [
      [1, "create", 1210718843],
      [2, "rest", 481486338],
      [0, "set", 1278382664],
      [2, "set", 215693997],
    ],
  ],
  [
    "whoever chose a version and deletes the file right after leaves no report",
    { devices: 3, folding: [1] },
    [
      [2, "create", 517608370],
      [1, "rest", 758436222],
      [1, "full", 2047237624],
      [2, "moveFolder", 1828913845],
      [2, "edit", 357990963],
      [1, "edit", 1456670173],
      [0, "pause", 727754112],
      [1, "move", 1141886933],
      [1, "work", 992657285],
      [2, "rest", 1386189295],
      [1, "disconnect", 1271289557],
      [1, "choose", 1258106876],
      [1, "delete", 378131475],
    ],
  ],
  [
    "a picture in conflict that was moved isn't taken for another one that comes there",
    { devices: 3, folding: [1] },
    [
      [1, "create", 1483377797],
      [0, "create", 1244789082],
      [0, "create", 1372725950],
      [1, "create", 1598244278],
      [0, "create", 1738636881],
      [2, "create", 28948879],
      [0, "create", 1411773920],
      [0, "rest", 1232285724],
      [0, "move", 207239],
      [1, "create", 751140806],
    ],
  ],
  [
    "what another program writes into an open note stays while a change of another device arrives",
    { devices: 3, indexed: [1] },
    [
      [2, "move", 132406451],
      [2, "fault", 1060019722],
      [2, "pause", 557934518],
      [0, "choose", 679281238],
      [2, "rest", 329118240],
      [1, "create", 786312794],
      [0, "rest", 1268472622],
      [1, "type", 585758344],
      [2, "edit", 773229939],
      [1, "type", 418071927],
      [2, "copy", 663233741],
      [2, "remove", 172227907],
      [1, "edit", 728754730],
    ],
  ],
  [
    "a choice whose file can't be written because another one came there stays open after a crash",
    { devices: 2, folding: [1] },
    [
      [0, "create", 694099075],
      [1, "rest", 2098488019],
      [1, "create", 1563660846],
      [0, "delete", 252809970],
      [1, "move", 1086202335],
      [1, "move", 296386570],
      [1, "edit", 364352145],
      [1, "rest", 2038224640],
      [0, "choose", 1837902861],
      [0, "create", 362083467],
      [0, "kill", 1385011733],
    ],
  ],
  [
    "a file that somebody moved to the very place that its device couldn't give it goes on syncing",
    { devices: 2, folding: [0] },
    [
      [1, "create", 2115281036],
      [0, "create", 932726842],
      [0, "create", 600608283],
      [0, "create", 938138613],
      [1, "rest", 661567997],
      [1, "move", 663287486],
      [0, "delete", 1523944101],
      [1, "pause", 647616128],
      [1, "move", 1929120263],
      [0, "delete", 1908497189],
      [0, "edit", 1156647705],
      [0, "move", 606987135],
    ],
  ],
  [
    "a second choice about a file that moved meanwhile leaves none of its reports",
    { devices: 2 },
    [
      [0, "create", 624156520],
      [1, "copy", 887586215],
      [0, "work", 132001849],
      [0, "work", 796178076],
      [0, "rest", 1937388928],
      [1, "delete", 773538083],
      [0, "create", 976772021],
      [0, "edit", 499194314],
      [0, "move", 1190653573],
      [0, "choose", 932899073],
      [0, "move", 2000956932],
      [1, "move", 1271969253],
      [0, "edit", 991995845],
      [1, "choose", 752366966],
    ],
  ],
  [
    "a file that another program held for long arrives without another connection",
    { devices: 3 },
    [
      [1, "rest", 807076940],
      [1, "trouble", 1658667095],
      [0, "create", 178744342],
      [2, "kill", 313702493],
      [0, "work", 682445713],
      [0, "pause", 1343831206],
      [2, "work", 1286363891],
      [2, "pause", 1774707950],
      [2, "remove", 1020538821],
      [2, "create", 857351930],
      [0, "work", 285828543],
      [1, "fault", 528835554],
    ],
  ],
  [
    "a file deleted here and changed there, of which an older place comes late",
    { devices: 2, folding: [1] },
    [
      [1, "move", 1250994854],
      [0, "fault", 1713728850],
      [1, "work", 1014544434],
      [1, "connect", 1685248374],
      [0, "create", 1537197110],
      [0, "pause", 2113675446],
      [0, "move", 1719284936],
      [0, "connect", 805449034],
      [0, "edit", 811719682],
      [0, "edit", 1216949355],
      [1, "create", 844333936],
      [0, "create", 1097176734],
      [0, "create", 1745933206],
      [1, "connect", 923003203],
      [1, "edit", 464098921],
      [0, "create", 2072084390],
      [1, "pause", 1275890621],
      [0, "move", 995406849],
      [1, "delete", 1068960051],
      [1, "connect", 264082322],
      [0, "move", 986627571],
      [1, "move", 1594129567],
    ],
  ],
  [
    "a file that gets another name just as somebody's words come for it keeps them from the new one in its place",
    { devices: 3, updating: [0, 1] },
    [
      [2, "createLong", 623466171],
      [0, "rest", 1731468940],
      [0, "edit", 962845701],
      [2, "pause", 296816030],
      [2, "retouch", 1448056927],
      [1, "renew", 1633347955],
    ],
  ],
  [
    "a conflict that a fault kept from being recorded leaves no report where its file was before",
    { devices: 2 },
    [
      [1, "create", 1422015882],
      [1, "create", 1824150635],
      [1, "rest", 875271884],
      [1, "delete", 702195694],
      [0, "edit", 1340030528],
      [0, "pause", 913749528],
      [0, "fault", 45091253],
      [0, "swap", 570132917],
    ],
  ],
])("%s", async (_, setup, steps) => {
  // The setup goes on as it stands, because the rows differ in more than the number of devices:
  // folding, indexed and updating hold lists of numbers below that number, and a case is the same
  // only with them. The first parameter is unused but has to stay, since a row is spread over the
  // parameters by position and %s in the title reads the same first element. Nothing is shrunk
  // here when a case fails.
  const { problem, log } = await play(vaultSync, setup, steps);
  // The second argument of expect is what is shown when the assertion fails. The log thus stands
  // beside the problem, one entry a line, and a failure can be followed without playing the case
  // again.
  expect(problem, log.join("\n")).toBeNull();
});

// Each row creates a file before the first connect and has a connect for both devices later, so
// the share finds something that is already there. In all rows but one, what the title speaks of
// comes after both connects, such as the remove by device 1 at the end of the case about a device
// that is behind. The exception is the row about what the vault couldn't write, which ends with
// the second connect. The titles continue the sentence at %s.
it.each<readonly [string, readonly Step[]]>([
  [
    "there is no report of a conflict about it",
    [
      [1, "create", 154817999],
      [1, "connect", 458271494],
      [0, "connect", 652377252],
      [1, "edit", 1383115171],
      [0, "delete", 1698074171],
      [1, "edit", 1854959895],
      [0, "create", 1072835360],
      [1, "edit", 1993088206],
    ],
  ],
  [
    "the vault no longer tries to write what it couldn't before",
    [
      [1, "create", 270129714],
      [0, "pause", 802643013],
      [1, "connect", 1505283926],
      [1, "create", 1450372458],
      [1, "swap", 1057469417],
      [0, "trouble", 629884944],
      [0, "connect", 600535482],
    ],
  ],
  [
    "a device that is behind brings back nothing that was removed before",
    [
      [0, "create", 330799936],
      [0, "connect", 530275416],
      [1, "connect", 272443811],
      [1, "remove", 297899370],
    ],
  ],
  [
    "what was removed before stays away, also when the later version came first",
    [
      [1, "create", 889688028],
      [0, "connect", 667529115],
      [1, "connect", 816116465],
      [0, "remove", 585099067],
    ],
  ],
  [
    "what was removed before stays away, also when more was written there",
    [
      [1, "create", 1279333570],
      [1, "connect", 1203522165],
      [0, "connect", 1616601658],
      [0, "remove", 490963784],
      [0, "edit", 2070171592],
    ],
  ],
  [
    "one that was deleted before doesn't come back",
    [
      [0, "create", 456959020],
      [0, "connect", 729124076],
      [1, "connect", 2062940567],
      [0, "delete", 1157692119],
    ],
  ],
  [
    "one that was moved on one device and changed on another is still one",
    [
      [0, "create", 505694778],
      [0, "connect", 1674549903],
      [1, "connect", 379005170],
      [1, "move", 1363805788],
      [0, "remove", 1113473273],
    ],
  ],
])("once a share carries a file, %s", async (_, steps) => {
  // Two devices are enough for all rows, so the setup is no column, and neither folding nor
  // indexed is given. A case that needs one of them doesn't fit here without another column; the
  // tables whose rows carry a RunSetup have room for it.
  const { problem, log } = await play(ownerSync, { devices: 2 }, steps);
  // toBeNull is stricter than a test for something falsy: an undefined problem or an empty text
  // would fail, too. A run thus has to say expressly that it found nothing.
  expect(problem, log.join("\n")).toBeNull();
});

// Every row has a hide, and the third column goes to folding. In the last three rows a show comes
// after the hide, and there the devices have to agree on the later state or at least on one state.
// The two rows about another program that goes on with a file are a pair: they have the same steps
// but for one, a delete in the first and a move in the second, both on device 0. What is changed
// in how one of them is handled should be tried on the other.
it.each<readonly [string, readonly Step[], readonly number[]]>([
  [
    "stays there, whatever another of their devices writes into it",
    [
      [0, "create", 23757],
      [0, "rest", 1],
      [0, "hide", 8],
      [0, "rest", 1],
      [1, "edit", 297],
      [0, "edit", 9],
    ],
    [],
  ],
  [
    "takes what another of their devices has written meanwhile along",
    [
      [0, "create", 23757],
      [0, "rest", 1],
      [0, "hide", 8],
      [1, "edit", 231],
      [0, "rest", 1],
      [1, "edit", 297],
    ],
    [],
  ],
  [
    "while another of their devices begins to share it is private on all of them",
    [
      [0, "connect", 1455637043],
      [0, "create", 1546074800],
      [1, "connect", 677346309],
      [0, "hide", 1643676177],
      [1, "full", 861325840],
    ],
    [],
  ],
  [
    "goes to nobody when they delete it while the application is closed",
    [
      [0, "create", 23757],
      [0, "rest", 1],
      [0, "hide", 8],
      [0, "edit", 9],
      [0, "rest", 1],
      [0, "kill", 1],
      [0, "delete", 1],
    ],
    [],
  ],
  [
    "is private on all of their devices, also if somebody else gives it another name at that moment",
    [
      [2, "create", 81354048],
      [1, "rest", 685600665],
      [2, "move", 154968119],
      [1, "hide", 1420941070],
    ],
    [0],
  ],
  [
    "is private under whatever name it has on another of their devices, whose name for it another note takes",
    [
      [1, "create", 173945022],
      [1, "rest", 40526046],
      [0, "create", 1709225719],
      [0, "create", 1941742178],
      [0, "moveFolder", 117545961],
      [0, "copy", 403688294],
      [1, "hide", 742028183],
    ],
    [],
  ],
  [
    "reaches nobody else when it changes places with a note that they have",
    [
      [1, "create", 121049117],
      [1, "hide", 1586071652],
      [1, "jot", 390606339],
      [0, "create", 169524252],
      [0, "rest", 1979754093],
      [0, "disconnect", 834490847],
      [0, "swap", 1153829314],
      [1, "kill", 196665260],
    ],
    [],
  ],
  [
    "is private on all of their devices, also where it has moved and another note has its name",
    [
      [1, "create", 38470947],
      [1, "rest", 42147247],
      [1, "hide", 1218564935],
      [0, "move", 935166832],
      [0, "kill", 1188051427],
      [0, "create", 938266854],
    ],
    [],
  ],
  [
    "is private on all of their devices, also where it has changed places with another one",
    [
      [1, "create", 815991689],
      [1, "create", 368454521],
      [1, "edit", 1698677747],
      [0, "create", 1397057147],
      [0, "rest", 1693748783],
      [1, "swap", 972404791],
      [1, "edit", 1616263242],
      [0, "hide", 886794043],
      [0, "move", 267011973],
      [0, "type", 152721923],
      [0, "connect", 382666818],
      [1, "remove", 72191864],
      [1, "disconnect", 2048130078],
    ],
    [],
  ],
  [
    "stays private when they delete it on a device to which the folder's copy is still to come",
    [
      [1, "rest", 63352],
      [0, "fault", 68081],
      [1, "create", 72810],
      [0, "show", 77539],
      [1, "hide", 82268],
      [0, "work", 86997],
      [0, "type", 91726],
      [0, "connect", 96455],
      [0, "delete", 1184],
    ],
    [],
  ],
  [
    "is private, too, in the file with which another program goes on after they delete it elsewhere",
    [
      [1, "create", 649817831],
      [1, "hide", 1383700285],
      [1, "jot", 716289064],
      [2, "rest", 1271771255],
      [0, "delete", 781692047],
      [1, "rest", 636641889],
      [1, "jot", 949874904],
    ],
    [],
  ],
  [
    "is private, too, in the file with which another program goes on after they move it elsewhere",
    [
      [1, "create", 649817831],
      [1, "hide", 1383700285],
      [1, "jot", 716289064],
      [2, "rest", 1271771255],
      [0, "move", 1],
      [1, "rest", 636641889],
      [1, "jot", 949874904],
    ],
    [],
  ],
  [
    "is private on all of their devices, also where it has another name than before the folder was shared",
    [
      [0, "create", 1779366553],
      [0, "connect", 23758],
      [0, "move", 2041753611],
      [0, "hide", 696032264],
      [0, "kill", 23761],
      [1, "connect", 23762],
      [1, "work", 23763],
    ],
    [],
  ],
  [
    "is private on all of their devices or on none, also if another one takes the mark out as soon as it comes",
    [
      [0, "create", 1318316416],
      [1, "rest", 1464940890],
      [1, "hide", 39597],
      [1, "pause", 39598],
      [1, "work", 39599],
      [1, "work", 39600],
      [0, "show", 39601],
    ],
    [],
  ],
  [
    "is private on none of their devices once they publish it, also on one that has only just got it",
    [
      [2, "rest", 1293241512],
      [0, "create", 157896125],
      [0, "hide", 891858668],
      [2, "move", 868355287],
      [1, "delete", 507168946],
      [2, "delete", 606001932],
      [1, "show", 232779056],
    ],
    [],
  ],
  [
    "is private on none of their devices once they publish it, also if they give it another name right after",
    [
      [0, "create", 1318316416],
      [0, "hide", 1509541420],
      [1, "rest", 31678],
      [1, "show", 31679],
      [1, "move", 31680],
    ],
    [],
  ],
])("a note that somebody makes private in a shared folder %s", async (_, steps, folding) => {
  // There are three devices in every row, also where only 0 and 1 have steps, as in the first one;
  // the third is still part of the run. folding is empty except in the row where the note gets
  // another name on device 2 just before device 1 hides it. There it is [0], the device that has
  // no step at all.
  const { problem, log } = await play(ownerSync, { devices: 3, folding }, steps);
  // The title's claim isn't asserted here by itself: that a note is private everywhere, or
  // nowhere, is for the run to judge, and only its verdict arrives. If a check were taken out of
  // the run, these tests would stay green and their titles would no longer mean anything.
  expect(problem, log.join("\n")).toBeNull();
});

// Stands alone since both devices are indexed, for which the table above has no column. The order
// in the middle makes the case: device 0 connects, both devices move, 0 hides, and only after that
// does device 1 get its first connect. Device 1 thus comes to the share when the note has already
// moved and become private at the other one, while it has a move of its own to tell of.
it("a note that its owner moves and makes private while another of their devices begins to share it is private on both", async () => {
  const { problem, log } = await play(ownerSync, { devices: 2, indexed: [0, 1] }, [
    [1, "edit", 2050511583],
    [1, "work", 1104345947],
    [1, "work", 491379399],
    [0, "create", 1779366553],
    [1, "disconnect", 1739548481],
    [0, "jot", 1857838991],
    [1, "work", 886315173],
    [1, "edit", 1459249767],
    [0, "pause", 259318894],
    [0, "connect", 173499498],
    [1, "work", 827133369],
    [1, "move", 902921601],
    [0, "move", 2041753611],
    [0, "hide", 1034596123],
    [0, "edit", 1139728639],
    [0, "create", 1417468585],
    [0, "connect", 1355369870],
    [1, "connect", 2016699527],
    [0, "jot", 495529155],
    [0, "connect", 2115788083],
    [1, "work", 1384657779],
    [1, "jot", 1729104822],
    [0, "fault", 1556392635],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// Each device has one hide, and device 0 has a swap between the two, so both sides hold something
// private when they come to the same name. What is at stake is that the run comes to an end: if
// each side kept answering the other, the test couldn't pass, whether play reports that or never
// gets as far as the assertion.
it("two people whose notes have one name in a shared folder, each private to the other, don't insist on it for ever", async () => {
  const { problem, log } = await play(shareSync, { devices: 2 }, [
    [0, "create", 1592437228],
    [1, "rest", 600712620],
    [0, "create", 29838748],
    [0, "hide", 800511174],
    [0, "swap", 1419771435],
    [1, "hide", 26487507],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// Both rows are about a move that can't be settled at once on the device that made it. In the
// first, device 1 hides the note, device 0 deletes it, device 1 moves it and shows it again in the
// last step, so the move is older than the return to the others. In the second, device 1
// disconnects and then moves, as the last two steps, after device 0 has moved something and device
// 2 has created another file.
it.each<readonly [string, RunSetup, readonly Step[]]>([
  [
    "was private while the others deleted it",
    { devices: 3 },
    [
      [2, "create", 1024191321],
      [1, "rest", 211918776],
      [2, "move", 1445753271],
      [1, "hide", 1285992156],
      [0, "delete", 1233161781],
      [1, "move", 1758875264],
      [0, "rest", 177821237],
      [1, "show", 26313960],
    ],
  ],
  [
    "couldn't have the name that another one has there by now",
    { devices: 3, folding: [1] },
    [
      [0, "create", 544554819],
      [0, "create", 1704045982],
      [0, "rest", 1],
      [0, "move", 676850990],
      [2, "create", 751854297],
      [0, "work", 1155487015],
      [0, "work", 449105844],
      [0, "work", 296275079],
      [0, "pause", 1282656306],
      [1, "disconnect", 109108450],
      [1, "move", 2021410360],
    ],
  ],
])("a note of a shared folder isn't sent for ever that moved on a device where it %s", async (_, setup, steps) => {
  // Both rows have three devices, and folding: [1] in the second is the whole reason for a column
  // with the setup. It is set for the very device that makes the last move.
  const { problem, log } = await play(shareSync, setup, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// The copy is made on device 1 before device 0 hides the note, which is how a copy without the
// mark comes to lie beside a private note. With the two steps exchanged, the copy would be one of
// a note that is already private, and the case would be another. The edit at the end gives device
// 0 something new to send after the hide.
it("nothing leaves of a copy without the mark that a private note of a shared folder has beside it", async () => {
  const { problem, log } = await play(shareSync, { devices: 2 }, [
    [1, "create", 422801962],
    [0, "rest", 1834313050],
    [1, "copy", 1389788701],
    [0, "hide", 1664745898],
    [0, "rest", 1053516605],
    [0, "edit", 1763502640],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// The device that takes the note to the shared folder isn't the one that does what the title says,
// and both orders occur. In the first row the moveFolder of device 2 comes before the edit of
// device 1; in the row about late news, device 0 disconnects and removes words before device 1
// moves the note. One order alone wouldn't do, because the side that hears of the other's change
// second is a different one each time. Two titles end with a comma, as their sentence goes on
// after %s.
it.each<readonly [string, readonly Step[]]>([
  [
    "adds to it",
    [
      [0, "create", 1127724838],
      [0, "rest", 810054622],
      [2, "moveFolder", 534760877],
      [1, "edit", 801892985],
    ],
  ],
  [
    "removes words from it",
    [
      [1, "create", 416053020],
      [2, "rest", 1844559195],
      [1, "move", 2102396925],
      [2, "remove", 705474278],
    ],
  ],
  [
    "has already sent what it added",
    [
      [1, "create", 805714734],
      [1, "move", 56352110],
      [1, "rest", 1171535190],
      [2, "pause", 1282308915],
      [2, "pause", 568291886],
      [2, "edit", 603852852],
      [1, "move", 1418637434],
    ],
  ],
  [
    "has sent twice what it added",
    [
      [1, "create", 991736228],
      [2, "rest", 467281242],
      [0, "create", 1685402091],
      [0, "start", 1388505685],
      [1, "edit", 125634943],
      [2, "disconnect", 1205151191],
      [1, "pause", 240508841],
      [2, "move", 2130534191],
      [1, "edit", 408257747],
      [2, "pause", 507974743],
    ],
  ],
  [
    "adds to it, and nothing runs where it moves,",
    [
      [1, "create", 1937448323],
      [2, "rest", 538997321],
      [0, "kill", 2078699043],
      [0, "move", 162190920],
      [2, "edit", 1689158098],
    ],
  ],
  [
    "has removed words from it, and hears of it late,",
    [
      [1, "create", 298638006],
      [0, "rest", 2135025279],
      [0, "disconnect", 1088627459],
      [0, "remove", 1217386821],
      [1, "move", 345491993],
      [1, "pause", 850760602],
      [1, "pause", 452408325],
      [1, "pause", 1747068614],
    ],
  ],
  [
    "takes it out again",
    [
      [2, "create", 210105424],
      [1, "rest", 2004740736],
      [0, "move", 757198202],
      [2, "connect", 1137970318],
      [1, "trouble", 805659204],
      [1, "work", 19184820],
      [2, "work", 1342384142],
      [2, "moveFolder", 171022125],
    ],
  ],
])("a note that goes to a shared folder while another device %s is still one", async (_, steps) => {
  // Three devices matter for "still one": in the second and third rows device 0 has no step, so it
  // only ever receives what the other two make of the note. A note that came apart between them
  // could reach it as two.
  const { problem, log } = await play(folderSync, { devices: 3 }, steps);
  // The log is joined for every run, also for one that passes, since the message is an ordinary
  // argument and is ready before expect is called.
  expect(problem, log.join("\n")).toBeNull();
});

// The opposite direction of the table above: the note leaves the shared folder while the other
// device is at work on it. In the row about what was already sent, device 0 is disconnected before
// it moves the note, so the edit of device 1 meets a move that nobody has heard of. In the last
// row both devices move it, each on its own, and one place has to win on both.
it.each<readonly [string, readonly Step[], readonly number[]]>([
  [
    "types in it",
    [
      [1, "create", 1175009331],
      [1, "rest", 539338372],
      [0, "type", 1539302818],
      [1, "move", 1008904112],
    ],
    [0],
  ],
  [
    "removes words from it",
    [
      [0, "create", 47725178],
      [1, "rest", 1856149207],
      [1, "moveFolder", 1694616958],
      [0, "remove", 1667679239],
    ],
    [],
  ],
  [
    "has already sent what it added",
    [
      [0, "create", 1236964862],
      [1, "rest", 2119829877],
      [0, "disconnect", 1],
      [0, "move", 208468511],
      [1, "edit", 2123936398],
      [1, "pause", 12],
      [1, "work", 10],
    ],
    [],
  ],
  [
    "moves it elsewhere",
    [
      [1, "rest", 1635807549],
      [0, "create", 167833193],
      [0, "work", 1236133355],
      [1, "move", 991786649],
      [0, "move", 1863115542],
    ],
    [],
  ],
])("a note that leaves a shared folder while another device %s is still one", async (_, steps, indexed) => {
  // indexed is a column because of the first row only, where it is [0], the device that has the
  // type step right before device 1 moves the note. The other rows pass an empty list, which play
  // gets like any other.
  const { problem, log } = await play(folderSync, { devices: 2, indexed }, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// With a third device there is one more that may know only half of what happened. In the first row
// device 0 has a kill and some work before device 1 moves the note, so it starts afresh just as
// the note leaves. In the second, devices 0 and 2 have both written in the note before device 1
// moves it and writes, too, and the three texts have to become one.
it.each<readonly [string, readonly Step[]]>([
  [
    "only begins to sync",
    [
      [1, "rest", 1347581026],
      [2, "create", 591911203],
      [0, "kill", 3665177],
      [0, "work", 1059022295],
      [1, "move", 1839275700],
    ],
  ],
  [
    "has just added to it",
    [
      [2, "create", 100840473],
      [2, "rest", 787481545],
      [2, "fault", 2046375386],
      [0, "edit", 385619552],
      [2, "connect", 329851343],
      [2, "type", 134372856],
      [1, "move", 393843037],
      [1, "edit", 1634653840],
    ],
  ],
])("a note that leaves a shared folder while one of three devices %s is the same on all", async (_, steps) => {
  // Vitest runs the tests of a file one after the other unless they are marked as concurrent.
  // These tests shouldn't be, for the same reason that the campaign awaits its seeds: a run on the
  // still platform replaces globals that the whole process shares.
  const { problem, log } = await play(folderSync, { devices: 3 }, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// In every row a connect comes before the first create, other than in the table about a share that
// already carries a file. The note is thus born while the devices are only beginning to share its
// folder, and the vault and the share may both bring it. In all rows but "moves it in" with three
// devices, every device has connected by then; in that one only device 1 has.
it.each<readonly [string, RunSetup, readonly Step[]]>([
  [
    "moves it out",
    { devices: 2 },
    [
      [0, "connect", 1736630032],
      [1, "connect", 771780399],
      [1, "create", 1636919890],
      [0, "pause", 1490747299],
      [0, "swap", 593459718],
      [0, "moveFolder", 608531479],
      [0, "rest", 751534016],
    ],
  ],
  [
    "moves it out, in which another one writes,",
    { devices: 3 },
    [
      [0, "connect", 1116728119],
      [1, "connect", 1486872949],
      [2, "connect", 481155440],
      [0, "create", 599480343],
      [0, "pause", 2023222221],
      [0, "pause", 2086976930],
      [1, "edit", 2017517458],
      [2, "moveFolder", 1976750430],
    ],
  ],
  [
    "exchanges it with one outside",
    { devices: 3 },
    [
      [0, "connect", 1631759208],
      [1, "connect", 1272929266],
      [2, "connect", 1749276752],
      [1, "create", 320018847],
      [0, "pause", 191229178],
      [0, "pause", 745529549],
      [1, "create", 1217318173],
      [1, "swap", 138725907],
      [2, "work", 1346886720],
      [0, "rest", 223199556],
    ],
  ],
  [
    "moves it in",
    { devices: 3, indexed: [0] },
    [
      [1, "connect", 37996201],
      [1, "create", 1296188348],
      [0, "pause", 1056757748],
      [0, "pause", 412942252],
      [0, "pause", 800002473],
      [2, "remove", 706902784],
      [1, "moveFolder", 61124648],
      [1, "swap", 703910112],
    ],
  ],
  [
    "moves it in, and another one does the same,",
    { devices: 2 },
    [
      [0, "connect", 705695956],
      [1, "connect", 1973181127],
      [1, "create", 636885783],
      [0, "work", 966143863],
      [0, "pause", 2071437630],
      [0, "move", 2009692741],
      [1, "move", 1403929346],
      [0, "rest", 1306721629],
    ],
  ],
  [
    "gives it another name, to which it has only just come,",
    { devices: 2, indexed: [0] },
    [
      [0, "connect", 956258042],
      [1, "connect", 1229521510],
      [1, "create", 1142240629],
      [0, "pause", 1918853839],
      [1, "remove", 2040059167],
      [1, "move", 354544755],
    ],
  ],
])("a note of a folder that its owner begins to share while one device %s is one on all", async (_, setup, steps) => {
  // The rows differ in the number of devices, and two of them have indexed: [0]. In both of these
  // it is device 1 that moves the note, so the indexed device is the one that has to find out
  // about the move from the other.
  const { problem, log } = await play(folderSync, setup, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// No step in these lists ends the share, and the word for it appears only in the title, so that
// part has to come from stoppingSync itself. The steps merely say what else goes on. Two rows end
// with a kill on the device that has just moved or deleted something: device 0 moves and is
// closed, or deletes and is closed. The change must not be lost with the process, although nothing
// after it in the list gives that device anything to do.
it.each<readonly [string, number, readonly Step[]]>([
  [
    "removes a word from a file",
    2,
    [
      [0, "rest", 1152333834],
      [1, "create", 318917075],
      [0, "pause", 1323180964],
      [0, "remove", 258239078],
    ],
  ],
  [
    "deletes a file",
    3,
    [
      [0, "create", 567396165],
      [0, "rest", 1193262316],
      [2, "connect", 1767778069],
      [1, "delete", 824091062],
    ],
  ],
  [
    "deletes a file in which another one writes",
    2,
    [
      [1, "create", 2004204996],
      [1, "create", 542149598],
      [1, "rest", 790762678],
      [0, "edit", 709174916],
      [1, "delete", 1788321306],
    ],
  ],
  [
    "moves a note out of it",
    2,
    [
      [0, "create", 1443530227],
      [0, "rest", 580496764],
      [1, "move", 2008929032],
    ],
  ],
  [
    "gives a note another name just before it is closed",
    3,
    [
      [1, "create", 1384159077],
      [0, "rest", 1009592921],
      [0, "move", 2121618899],
      [0, "kill", 531977222],
    ],
  ],
  [
    "gives a new note the name of one that another moves there",
    3,
    [
      [1, "create", 187902257],
      [0, "create", 1195101277],
      [2, "create", 1388501016],
      [1, "rest", 1902124901],
      [1, "edit", 2047541649],
      [0, "moveFolder", 1470303951],
      [1, "create", 2055183826],
      [1, "delete", 423352],
      [0, "work", 1],
    ],
  ],
  [
    "exchanges a note in it with one outside",
    3,
    [
      [0, "create", 895231654],
      [1, "rest", 1090943774],
      [1, "create", 1580256681],
      [0, "connect", 804472086],
      [2, "swap", 221262314],
    ],
  ],
  [
    "moves a note out of it, of which another hears late",
    3,
    [
      [0, "rest", 1292052868],
      [2, "disconnect", 928469543],
      [0, "create", 1794802115],
      [0, "create", 1797477524],
      [2, "pause", 77945682],
      [0, "edit", 1135094079],
      [0, "connect", 541435920],
      [2, "pause", 613973786],
      [1, "create", 584000200],
      [0, "move", 1113824913],
      [1, "move", 1018315000],
      [1, "work", 614504776],
      [0, "work", 1965999742],
      [0, "type", 571966160],
      [1, "work", 1111928061],
    ],
  ],
  [
    "deletes a note and has only just started again",
    3,
    [
      [1, "rest", 1612396175],
      [1, "create", 1593891714],
      [1, "work", 793698836],
      [0, "delete", 194713756],
      [0, "kill", 1979973549],
    ],
  ],
  [
    "moves a note into it",
    3,
    [
      [2, "create", 62652001],
      [2, "rest", 147091701],
      [2, "move", 56483576],
    ],
  ],
  [
    "moves a note out of it for which a full server has no room yet",
    2,
    [
      [1, "create", 2003277638],
      [0, "create", 2141097172],
      [1, "rest", 602480872],
      [0, "full", 1472060239],
      [0, "kill", 694748049],
      [1, "moveFolder", 1950702739],
      [0, "remove", 1549206401],
      [0, "trouble", 1183032025],
      [0, "moveFolder", 1453267808],
      [1, "disconnect", 683525971],
    ],
  ],
])("a folder that its owner shares no longer stays the same on all devices while one %s", async (_, devices, steps) => {
  // The second column is a plain number, which the shorthand makes into the setup. Four rows need
  // only two devices and the other seven have three. A third device is what makes it possible that
  // one hears late while the other two have already gone on, as in the row where device 2
  // disconnects early.
  const { problem, log } = await play(stoppingSync, { devices }, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// Many cases here want one note out of several traces of it; this one wants the opposite, that two
// notes remain two. The last steps are a move on device 1 and a move on device 0, after both have
// created files of their own. Whatever joins notes because they have the same name has to tell
// this from the case of one note that two devices have moved to the same place.
it("keeps two notes that two devices give one name in a shared folder", async () => {
  const { problem, log } = await play(folderSync, { devices: 2 }, [
    [1, "create", 1898059447],
    [0, "create", 1136423145],
    [0, "move", 1720243669],
    [0, "create", 1258751695],
    [0, "rest", 1367263723],
    [0, "kill", 268732526],
    [1, "create", 1789160322],
    [1, "move", 1904380605],
    [0, "move", 84932382],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// The move of device 1 lies between the hide and the show of device 0, so the name changes while
// the note isn't shared. Taken out of that gap, it would be an ordinary change of name in a shared
// folder. When the note comes back, its owner's device still has the old name and mustn't press it
// on the others.
it("a note that its owner publishes again has the name that others gave it while it was private", async () => {
  const { problem, log } = await play(shareSync, { devices: 3 }, [
    [0, "create", 1450737426],
    [0, "type", 582962741],
    [0, "connect", 1750681340],
    [0, "hide", 503436862],
    [0, "rest", 485640427],
    [1, "move", 857032394],
    [2, "pause", 502571140],
    [0, "show", 1241325236],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// Device 0 hides the note, device 1 then moves and creates, and device 0 moves at the end, all
// without a rest in between. Two opposite things have to come out of this: one note gets to
// everybody, and the other, which had the name a moment ago, to nobody else. Anything that goes by
// the name alone would confuse them.
it("a note takes the name of one that became private at that moment, and reaches everybody", async () => {
  const { problem, log } = await play(shareSync, { devices: 2 }, [
    [1, "create", 653380783],
    [0, "rest", 181282550],
    [0, "hide", 826985795],
    [1, "move", 1810309285],
    [1, "create", 696505242],
    [0, "move", 1008674297],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// The full of device 0 is the fifth step and its delete the seventeenth, with its connect two
// steps after that. In between, device 1 writes, creates and has a fault, so the file that was
// held back isn't the only thing that waits when there is room. The steps between can't be told
// from idle ones by looking at them; a shorter list has to be played to know that it is the same
// case.
it("a file that is deleted as a full server has room again for it is deleted there", async () => {
  const { problem, log } = await play(shareSync, { devices: 2, folding: [1] }, [
    [0, "create", 1344955537],
    [0, "rest", 324094984],
    [1, "retouch", 635824851],
    [1, "createLong", 620157902],
    [0, "full", 1296674634],
    [1, "edit", 2014196980],
    [1, "edit", 2012554219],
    [0, "work", 237299585],
    [1, "edit", 1950545300],
    [1, "set", 2135676294],
    [0, "create", 1186653898],
    [1, "fault", 772308946],
    [1, "edit", 428532879],
    [1, "pause", 57147133],
    [1, "create", 502279041],
    [1, "create", 1497844833],
    [0, "delete", 971432887],
    [0, "edit", 1860002660],
    [0, "connect", 1413340605],
    [1, "delete", 619360852],
    [0, "fault", 672207595],
    [1, "connect", 106688023],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// Device 0 connects first, then creates a file, edits it twice and removes from it; device 1
// connects only in the last step. By then the share has a file with a past, and device 1 has to
// recognise its older state as the same file and not as one of its own that happens to have that
// name.
it("a file of a folder that begins to be shared is still one that another device has as it was before", async () => {
  const { problem, log } = await play(folderSync, { devices: 2 }, [
    [0, "connect", 861829826],
    [0, "work", 1764050327],
    [1, "type", 1737141411],
    [0, "create", 628675811],
    [0, "edit", 130651562],
    [0, "edit", 272842829],
    [0, "remove", 1594857706],
    [1, "connect", 1857849621],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// A note may reach a device by two ways at once here, and what the one brings must not be taken
// for a removal of what the other has brought. That can happen as a share begins, for which the
// first row has ownerSync, and as it ends, for which the other three have stoppingSync. The titles
// name the two sides of this and not two different rules.
it.each<readonly [string, ModelSync, RunSetup, readonly Step[]]>([
  [
    "a vault that is just being shared",
    ownerSync,
    { devices: 2, indexed: [0] },
    [
      [1, "connect", 2146440873],
      [1, "create", 171165376],
      [0, "start", 1883228514],
      [0, "connect", 1175319487],
      [1, "retouch", 61168020],
      [1, "edit", 1276367956],
    ],
  ],
  [
    "a folder that is shared no longer",
    stoppingSync,
    { devices: 2, indexed: [0, 1] },
    [
      [0, "rest", 1272445830],
      [0, "trouble", 2117636006],
      [1, "create", 1490075772],
      [1, "moveFolder", 1796993307],
      [0, "kill", 957986791],
      [1, "type", 89556400],
      [0, "start", 1374139421],
    ],
  ],
  [
    "a folder that is shared no longer while older changes are on their way",
    stoppingSync,
    { devices: 3 },
    [
      [0, "createLong", 543903383],
      [0, "move", 369762326],
      [0, "rest", 1898896042],
      [2, "create", 564125810],
      [2, "set", 217338366],
      [1, "work", 656171308],
      [0, "kill", 626755615],
      [2, "kill", 1909236676],
      [2, "move", 1750034749],
      [1, "retouch", 2086749526],
      [1, "edit", 1250235103],
    ],
  ],
  [
    "a folder that is shared no longer and in which two people have begun files of one name",
    stoppingSync,
    { devices: 3, indexed: [1, 2] },
    [
      [1, "create", 1822153935],
      [0, "create", 288517534],
      [0, "rest", 360924146],
      [0, "create", 1493902015],
      [1, "disconnect", 1487723534],
      [0, "moveFolder", 1875060037],
      [1, "kill", 1928435768],
      [1, "start", 16757894],
      [2, "type", 1292516511],
      [1, "type", 109815964],
      [1, "work", 438330032],
      [1, "create", 69447413],
      [1, "kill", 264476474],
      [1, "remove", 1720713099],
      [1, "kill", 1268767042],
      [2, "remove", 1241571469],
      [1, "trouble", 975043033],
      [1, "create", 390812606],
      [0, "create", 71846636],
      [1, "disconnect", 688546595],
      [1, "rest", 237284681],
    ],
  ],
])("no word goes from %s as the vault and the share bring a note at the same time", async (_, sync, setup, steps) => {
  // The variant is a column here, other than in the tables around it, because one rule is tried on
  // two variants. The setup has to be a column as well: indexed differs from row to row, from not
  // being there at all to [1, 2] with three devices.
  const { problem, log } = await play(sync, setup, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// Device 1 sets its value before device 0 does, and it is killed after that, before device 0 moves
// the note. It therefore comes back with a value of its own, to a note that has another value and
// another place. Two values of one property stop no note in the vault either, as a case near the
// top has it; here the note changes its folder on top of that.
it("a note whose status two devices set, while one of them takes it out of a shared folder, is the same on both", async () => {
  const { problem, log } = await play(folderSync, { devices: 2 }, [
    [0, "create", 316687986],
    [0, "rest", 289641368],
    [1, "create", 739873461],
    [0, "delete", 536403377],
    [0, "edit", 1347588504],
    [0, "swap", 1591587995],
    [1, "set", 1840495495],
    [0, "set", 1497625597],
    [1, "kill", 1885803483],
    [0, "move", 439726654],
    [1, "pause", 2087101683],
    [1, "work", 1597639089],
    [0, "createLong", 606192918],
    [1, "edit", 1247816714],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// Device 1 is disconnected when it moves its note, so it can't know what the share has brought to
// that place meanwhile. Afterwards device 0 is killed and device 1 exchanges two files. The note
// it moved and the note that came have to be recognised as one by something other than the way
// they got there.
it("a note that moves into a folder whose share has brought it there already is still one", async () => {
  const { problem, log } = await play(stoppingSync, { devices: 2 }, [
    [0, "create", 1885387091],
    [0, "rest", 1127270015],
    [0, "createLong", 1119054034],
    [0, "type", 758055558],
    [1, "disconnect", 1333626340],
    [1, "move", 576916303],
    [0, "kill", 1489468628],
    [1, "swap", 1470274552],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// These are the only lists in this test file with a bar, and each row has at least one. In the
// first two rows the title speaks of storage that failed to note something, and there the same
// device has both a fault and a bar: device 1 is barred and then has the fault, device 2 has the
// fault and is barred later. The two orders are different cases. In the third row the private note
// begins on the device that is barred afterwards.
it.each<readonly [string, number, readonly Step[]]>([
  [
    "what they write once they may write again stays where it is, although their storage failed to note that they may",
    2,
    [
      [0, "edit", 1592677766],
      [1, "bar", 987803893],
      [1, "fault", 1058854521],
      [1, "connect", 380079077],
      [0, "rest", 1707941016],
      [1, "kill", 1187384118],
      [1, "create", 1373001238],
    ],
  ],
  [
    "a file stays that had just reached the others, as their storage failed to note",
    3,
    [
      [2, "rest", 1314893437],
      [1, "create", 1231917953],
      [0, "pause", 2121255841],
      [2, "moveFolder", 745278768],
      [1, "set", 586827501],
      [2, "fault", 1517665590],
      [2, "edit", 1653371445],
      [1, "pause", 257474989],
      [0, "bar", 1961816576],
      [2, "create", 1380653550],
      [1, "work", 749002870],
      [2, "bar", 417086713],
      [2, "create", 299689118],
    ],
  ],
  [
    "a private note is gone that they have deleted",
    3,
    [
      [0, "rest", 1569102174],
      [1, "create", 1088768841],
      [1, "pause", 309131894],
      [2, "hide", 1275356425],
      [2, "jot", 720917756],
      [2, "rest", 919591921],
      [1, "edit", 466487891],
      [2, "bar", 416291925],
      [2, "retouch", 2090765390],
    ],
  ],
])("of people who may only read a shared folder for a while, %s", async (_, devices, steps) => {
  // play takes no habits, other than playSeed, to which the campaign gives hasReaders together
  // with this variant. Whatever a habit would add to a run has to stand in the list as a step of
  // its own, and the list is then complete.
  const { problem, log } = await play(readersSync, { devices }, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// The second row contains eight of the ten steps of the first, with the same numbers and in the
// same order, and adds others around them, most of all on device 0. So the two are close
// relatives: the exchange of names is the same swap by device 1, and what differs is where the
// other device's version comes from. If only one of them fails, the added steps are the place to
// begin.
it.each<readonly [string, RunSetup, readonly Step[]]>([
  [
    "the other device has",
    { devices: 2 },
    [
      [1, "retouch", 1447647489],
      [1, "createLong", 1760466934],
      [1, "create", 825620813],
      [1, "connect", 366485315],
      [1, "work", 2034277581],
      [1, "remove", 1963156538],
      [1, "create", 1589360111],
      [0, "connect", 52635386],
      [1, "delete", 1192048859],
      [1, "swap", 1041344090],
    ],
  ],
  [
    "the share has from the other device",
    { devices: 2, indexed: [0] },
    [
      [0, "delete", 1146139306],
      [1, "createLong", 1760466934],
      [1, "create", 825620813],
      [0, "set", 1240325740],
      [0, "work", 602257446],
      [0, "work", 841705095],
      [0, "work", 483372379],
      [1, "connect", 366485315],
      [0, "work", 1755101678],
      [1, "work", 2034277581],
      [0, "create", 119117749],
      [1, "full", 1382976828],
      [0, "edit", 137263528],
      [1, "remove", 1744141031],
      [1, "create", 1589360111],
      [0, "connect", 52635386],
      [1, "connect", 872565360],
      [1, "delete", 1192048859],
      [1, "swap", 1041344090],
      [1, "fault", 368425461],
      [1, "work", 1739061181],
    ],
  ],
])(
  "two files that exchange names as their owner begins to share them don't mix with what %s",
  async (_, setup, steps) => {
    // The setup is needed for the second row, where device 0 is indexed. That is also the device
    // with the set and the edit that the first row lacks.
    const { problem, log } = await play(ownerSync, setup, steps);
    expect(problem, log.join("\n")).toBeNull();
  },
);

// "Whoever writes" is covered from both sides: after device 1 has moved the note with its folder,
// it has a set there itself, and device 0 has an edit in the last step. Between the two lies a
// pause of device 1. Both changes have to arrive in the one note that is left when the share is
// gone.
it("a note that one device moves into a folder is one on all as the folder is shared no longer, whoever writes in it there", async () => {
  const { problem, log } = await play(stoppingSync, { devices: 2 }, [
    [1, "create", 356932686],
    [0, "rest", 1432808116],
    [1, "type", 754284446],
    [0, "pause", 1221553329],
    [1, "moveFolder", 6924292],
    [1, "create", 648558336],
    [0, "connect", 1602548355],
    [1, "set", 1866096765],
    [1, "pause", 102537632],
    [0, "edit", 1630529240],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// The largest table for stoppingSync, with whole sentences as titles and a setup of its own for
// each row. Some rows are built on others. The two about a note that has gone elsewhere, one whose
// name was taken at once and one before any other device had the folder again, differ in a single
// step, a type by device 0 between its move and its delete. When one such row fails and its
// neighbour passes, that step is the difference to look at.
it.each<readonly [string, RunSetup, readonly Step[]]>([
  [
    "a note stays that somebody changes and moves to a folder while another deletes it, and that folder is shared no longer",
    { devices: 2 },
    [
      [1, "create", 1907334036],
      [0, "create", 843815929],
      [1, "create", 1501179318],
      [0, "rest", 111935880],
      [1, "set", 873297505],
      [1, "edit", 1031744040],
      [0, "create", 1513218207],
      [1, "trouble", 2098456017],
      [1, "create", 1879444681],
      [1, "create", 869414183],
      [0, "disconnect", 485472936],
      [1, "edit", 112283193],
      [1, "create", 568798061],
      [1, "create", 1736025207],
      [0, "delete", 517419512],
      [0, "move", 21750714],
      [0, "kill", 676354729],
      [1, "move", 1200625939],
      [1, "pause", 677431199],
    ],
  ],
  [
    "a word is still gone that one device had before it heard of the others' last changes",
    { devices: 2 },
    [
      [1, "create", 330042189],
      [1, "rest", 457435336],
      [0, "remove", 786953360],
      [1, "edit", 1662671345],
      [1, "type", 664036062],
      [0, "fault", 1382033702],
      [1, "full", 194740764],
      [1, "remove", 283851855],
    ],
  ],
  [
    "a note has gone elsewhere whose name another one took at once",
    { devices: 2 },
    [
      [1, "create", 330042189],
      [1, "create", 123407180],
      [1, "rest", 457435336],
      [0, "move", 249189141],
      [0, "delete", 1009824879],
      [0, "create", 1339709700],
    ],
  ],
  [
    "a note has gone elsewhere before any other device had the folder again",
    { devices: 2 },
    [
      [1, "create", 330042189],
      [1, "create", 123407180],
      [1, "rest", 457435336],
      [0, "move", 249189141],
      [0, "type", 672036831],
      [0, "delete", 1009824879],
      [0, "create", 1339709700],
    ],
  ],
  [
    "a note has gone elsewhere while somebody was writing in it",
    { devices: 3, indexed: [0, 2] },
    [
      [1, "create", 300884562],
      [1, "create", 919119002],
      [0, "rest", 1371325663],
      [1, "move", 1858909078],
      [2, "create", 77347702],
      [1, "fault", 1509597518],
      [2, "move", 519949752],
      [1, "create", 502968500],
      [1, "pause", 133271862],
      [1, "type", 367029668],
      [0, "type", 545968449],
      [0, "pause", 1688739622],
      [0, "start", 636927884],
    ],
  ],
  [
    "a note in conflict isn't taken for its copy",
    { devices: 3, indexed: [2] },
    [
      [1, "create", 376468653],
      [1, "rest", 1736164244],
      [1, "delete", 1367957871],
      [2, "type", 773671717],
      [0, "full", 1136196393],
      [1, "pause", 44098120],
      [0, "pause", 244016450],
      [2, "start", 476370130],
      [0, "copy", 1636754479],
      [0, "copy", 1071743306],
      [0, "edit", 762879310],
      [2, "pause", 867203985],
      [0, "swap", 1268434921],
    ],
  ],
  [
    "a note has what another device wrote into it before it came there",
    { devices: 3, indexed: [0] },
    [
      [0, "create", 1545473050],
      [2, "rest", 1282895908],
      [2, "copy", 846186101],
      [0, "disconnect", 455215831],
      [0, "edit", 1441999331],
      [1, "move", 199426360],
      [1, "create", 34241095],
      [0, "show", 567787799],
      [1, "disconnect", 894597038],
    ],
  ],
  [
    "a note has what somebody wrote into it after it had been private",
    { devices: 2 },
    [
      [1, "full", 382619226],
      [0, "create", 1566821482],
      [0, "connect", 1873192718],
      [0, "hide", 2095248214],
      [1, "kill", 231826624],
      [0, "show", 1140032684],
      [0, "kill", 397184993],
      [0, "edit", 604927313],
    ],
  ],
  [
    "a word is still gone that somebody removed from a note that they had taken out",
    { devices: 3 },
    [
      [2, "create", 1342854006],
      [0, "rest", 714434925],
      [1, "move", 2128389501],
      [1, "disconnect", 229458330],
      [1, "remove", 1707854888],
      [1, "create", 2023539810],
    ],
  ],
  [
    "a note stays that came back to it as another device took it elsewhere",
    { devices: 2 },
    [
      [0, "rest", 259204486],
      [1, "create", 297543479],
      [1, "create", 1697087863],
      [0, "set", 1125963686],
      [0, "move", 452709908],
      [1, "moveFolder", 101315748],
      [1, "create", 1571244657],
      [1, "work", 653596063],
      [1, "edit", 351079292],
      [1, "move", 434025392],
      [1, "swap", 1311361211],
      [0, "type", 1177741167],
      [1, "kill", 226468063],
    ],
  ],
  [
    "a note stays that was private until just now, and had another name",
    { devices: 3, indexed: [0, 1] },
    [
      [1, "type", 720917303],
      [1, "connect", 67671174],
      [0, "kill", 369063713],
      [2, "jot", 2035480130],
      [2, "fault", 2050475562],
      [1, "create", 1895328368],
      [0, "create", 1985353517],
      [1, "hide", 710152703],
      [0, "create", 470244705],
      [0, "pause", 1722532922],
      [2, "disconnect", 1092714867],
      [2, "choose", 1825617517],
      [1, "move", 1482226385],
      [1, "show", 1312333974],
    ],
  ],
  [
    "a new file has nothing of the one that had its name and can't be read just now",
    { devices: 3, indexed: [2] },
    [
      [1, "createLong", 1065050441],
      [1, "copy", 1932182393],
      [0, "rest", 532793897],
      [2, "work", 2063883007],
      [2, "edit", 1027593431],
      [0, "pause", 1060190212],
      [1, "fault", 1914231930],
      [1, "create", 2049081727],
      [0, "connect", 1841704034],
      [2, "edit", 3573467],
      [1, "renew", 338542984],
      [2, "disconnect", 2081323943],
      [2, "edit", 1270968184],
      [1, "disconnect", 1106814497],
      [0, "set", 1197633946],
      [1, "start", 1241055354],
    ],
  ],
  [
    "a note has gone elsewhere, with what another device wrote into it meanwhile",
    { devices: 2, indexed: [0, 1] },
    [
      [1, "create", 262584565],
      [1, "rest", 1260606877],
      [0, "create", 70860653],
      [1, "move", 551450720],
      [1, "start", 730102417],
      [0, "remove", 1515779752],
      [1, "kill", 1919933325],
      [0, "type", 1426521492],
      [0, "create", 2001366896],
      [0, "create", 184606395],
    ],
  ],
  [
    "no word comes back that was removed after the note had left it, while others wrote in the note there",
    { devices: 3 },
    [
      [2, "create", 1077364286],
      [2, "edit", 755512437],
      [2, "rest", 1627637770],
      [2, "retouch", 927749139],
      [0, "move", 338550783],
      [0, "remove", 1218032173],
      [2, "choose", 605734633],
    ],
  ],
  [
    "no word comes back on a device that moved the note and was closed before it could tell",
    { devices: 3 },
    [
      [0, "rest", 1279484913],
      [0, "create", 31288194],
      [1, "work", 2036294657],
      [1, "work", 662070928],
      [2, "fault", 86696865],
      [1, "move", 1654435885],
      [2, "swap", 139433061],
      [2, "work", 80003651],
      [2, "remove", 160861568],
      [2, "move", 1429184855],
      [2, "kill", 194418268],
    ],
  ],
  [
    "a note that was moved there is one, also where its share was still bringing it",
    { devices: 3 },
    [
      [0, "create", 1906168654],
      [0, "rest", 2121454442],
      [2, "disconnect", 981455129],
      [2, "retouch", 237814106],
      [2, "work", 724803316],
      [1, "edit", 1751622080],
      [2, "move", 1465554570],
      [0, "move", 1546690540],
      [2, "connect", 1431120995],
      [0, "create", 1213828073],
      [2, "set", 1572064475],
    ],
  ],
  [
    "a note that was moved there is one, also where its share opens later",
    { devices: 2, indexed: [0, 1] },
    [
      [0, "rest", 1920293401],
      [0, "disconnect", 1706768648],
      [1, "create", 2008069673],
      [1, "disconnect", 2139127989],
      [0, "kill", 348905897],
      [1, "work", 421657289],
      [1, "create", 388402473],
      [1, "connect", 215671938],
      [1, "edit", 446321965],
      [1, "trouble", 1586952269],
      [1, "create", 1508586929],
      [1, "move", 96578129],
      [1, "create", 1687910186],
      [1, "move", 2075621408],
      [0, "move", 553793165],
      [1, "work", 495789276],
    ],
  ],
  [
    "a word stays removed from a file that a full server had refused",
    { devices: 3 },
    [
      [1, "rest", 618371959],
      [1, "create", 1858937496],
      [1, "full", 463366276],
      [2, "retouch", 432604463],
      [1, "remove", 1948879828],
      [0, "pause", 1634468774],
    ],
  ],
  [
    "a note that was moved after a full server had refused it is one",
    { devices: 2 },
    [
      [1, "full", 854891155],
      [1, "create", 532976655],
      [0, "create", 121728934],
      [1, "connect", 1552135204],
      [1, "move", 1580434088],
      [1, "kill", 1460780893],
      [1, "rest", 917554819],
      [1, "kill", 1583671843],
    ],
  ],
  [
    "a note that was moved there is one, also where a new file has its name",
    { devices: 3, indexed: [0, 1], forgetful: [1] },
    [
      [2, "create", 298136430],
      [1, "rest", 794719681],
      [2, "move", 1569778844],
      [1, "full", 1339561639],
      [0, "retouch", 701146651],
      [0, "create", 2020469309],
      [0, "full", 1948899792],
      [2, "kill", 1578688982],
    ],
  ],
  [
    "a note that was moved is the same, also if it can't be read for a while",
    { devices: 2 },
    [
      [1, "rest", 1350551110],
      [0, "create", 1774175],
      [1, "create", 75246647],
      [1, "rest", 694692056],
      [0, "retouch", 1687998739],
      [1, "move", 1356635289],
      [1, "choose", 1874335539],
      [1, "fault", 1538533353],
      [1, "move", 526555930],
      [0, "delete", 233315201],
      [0, "moveFolder", 2140063028],
      [0, "pause", 1376017930],
      [0, "pause", 516928782],
      [0, "edit", 1496582955],
    ],
  ],
  [
    "a file that goes back to its old name there stays",
    { devices: 3 },
    [
      [0, "create", 333797014],
      [1, "create", 339746878],
      [1, "move", 1983199958],
      [1, "renew", 1897991204],
      [0, "rest", 350706518],
      [0, "edit", 618853470],
      [0, "rest", 1569760141],
      [2, "move", 45322294],
      [0, "rest", 266257530],
      [1, "create", 1802633801],
      [2, "move", 283234714],
      [2, "remove", 1551184775],
    ],
  ],
  [
    "a note that one device has deleted stays with what two others said of it",
    { devices: 3, indexed: [1] },
    [
      [1, "create", 1650989013],
      [1, "move", 258034707],
      [1, "move", 1815278062],
      [2, "rest", 1633050279],
      [1, "set", 247683584],
      [0, "delete", 1691919662],
      [2, "set", 1318787461],
    ],
  ],
  [
    "a file that a full server had refused gets to everybody from outside",
    { devices: 2 },
    [
      [0, "create", 1979795487],
      [1, "full", 1814838246],
      [0, "connect", 1511880558],
      [0, "kill", 167082050],
      [0, "create", 1026196843],
      [0, "swap", 1269762448],
    ],
  ],
  [
    "a note keeps its name while another one is moved there",
    { devices: 3 },
    [
      [0, "create", 275990835],
      [0, "create", 394290855],
      [1, "create", 1033727413],
      [0, "create", 976267421],
      [0, "create", 1220897704],
      [2, "create", 1570796020],
      [0, "create", 466295219],
      [1, "create", 777760740],
      [0, "rest", 1071185697],
      [2, "edit", 1197653784],
      [1, "create", 179756601],
      [0, "type", 1838895543],
      [0, "move", 997834794],
      [2, "move", 570701803],
      [0, "disconnect", 111300304],
    ],
  ],
  [
    "a note in which two devices wrote is one, also where a third note had its new name",
    { devices: 2, indexed: [0] },
    [
      [0, "createLong", 1461862302],
      [0, "rest", 794441557],
      [0, "create", 726459715],
      [0, "trouble", 2011082263],
      [1, "edit", 449869564],
      [1, "disconnect", 1717529974],
      [0, "disconnect", 1158554492],
      [0, "edit", 915008213],
      [1, "remove", 1478644802],
      [1, "move", 1528144352],
      [1, "connect", 1085154149],
    ],
  ],
  [
    "a new text takes the place of the old one",
    { devices: 2 },
    [
      [0, "create", 204687255],
      [1, "create", 1084163368],
      [1, "rest", 502877258],
      [0, "full", 1008258753],
      [1, "disconnect", 1522711314],
      [0, "edit", 1092313833],
      [1, "move", 2096883168],
      [0, "remove", 565069421],
      [1, "kill", 1778119651],
    ],
  ],
  [
    "a note that was moved there is one, also where it got its id on the way",
    { devices: 3, indexed: [2] },
    [
      [1, "create", 560937492],
      [1, "rest", 147294887],
      [2, "type", 369793002],
      [1, "full", 1588417359],
      [0, "remove", 1009261648],
      [1, "choose", 1944060890],
      [0, "fault", 1464679126],
      [2, "start", 347466055],
      [0, "type", 681215780],
      [1, "pause", 1143167732],
      [2, "connect", 1676843286],
      [2, "move", 1439979406],
    ],
  ],
  [
    "a text that two devices had changed in it is still one",
    { devices: 3 },
    [
      [0, "create", 1199896976],
      [2, "rest", 1741705829],
      [1, "remove", 1408321146],
      [1, "edit", 1214812797],
      [2, "full", 2137154856],
      [0, "kill", 1156666873],
      [0, "edit", 797485854],
    ],
  ],
  [
    "a word stays removed that went from a note as another device took it out of the folder",
    { devices: 3 },
    [
      [0, "rest", 1279484913],
      [0, "create", 31288194],
      [1, "move", 1654435885],
      [2, "work", 405482497],
      [0, "move", 194242640],
      [2, "remove", 160861568],
      [2, "move", 1429184855],
      [1, "move", 2076195527],
      [0, "fault", 161262266],
      [0, "pause", 881455183],
      [2, "type", 665605696],
      [1, "pause", 1333010020],
      [2, "move", 1236071122],
    ],
  ],
  [
    "a note stays deleted that a device still has which was ended just then",
    { devices: 3 },
    [
      [1, "create", 1374063138],
      [1, "create", 2088745616],
      [1, "create", 1451155055],
      [0, "rest", 1608490568],
      [2, "trouble", 1158246711],
      [2, "fault", 168739564],
      [2, "kill", 823150235],
      [1, "delete", 616041049],
      [2, "start", 1926278241],
      [2, "work", 923346567],
    ],
  ],
  [
    "a note stays that a full device had to learn of only then, from one place after the other",
    { devices: 2 },
    [
      [0, "rest", 496988584],
      [1, "create", 1245996815],
      [0, "disconnect", 1555200185],
      [1, "pause", 1128234488],
      [1, "move", 815967000],
      [0, "create", 96044193],
      [1, "create", 60713900],
      [0, "create", 567326601],
      [0, "choose", 845571374],
      [0, "start", 656239588],
      [1, "retouch", 1001130425],
      [1, "edit", 206388927],
      [1, "disconnect", 1615617044],
      [0, "pause", 1660355929],
      [1, "move", 911061870],
      [0, "trouble", 2068771053],
      [0, "swap", 77521626],
      [0, "move", 1970426387],
      [0, "connect", 1553588636],
      [1, "trouble", 779019490],
      [0, "work", 2057981198],
    ],
  ],
  [
    "a word stays removed that went from a note just before it moved out, as other devices still have it there",
    { devices: 3 },
    [
      [2, "rest", 2083271939],
      [1, "create", 975817762],
      [1, "pause", 821237331],
      [0, "remove", 289533851],
      [2, "choose", 876992572],
      [0, "move", 727144418],
      [1, "work", 409014137],
      [1, "connect", 2103474040],
      [0, "connect", 470413574],
    ],
  ],
  [
    "a note that its owner made private and moved out stays so, with all that was written in it since",
    { devices: 2 },
    [
      [0, "create", 1197710090],
      [0, "rest", 1428436937],
      [1, "edit", 556759344],
      [1, "move", 604185422],
      [0, "edit", 1008685508],
      [1, "kill", 1333763205],
      [1, "connect", 1498604026],
      [0, "hide", 1019251244],
      [0, "jot", 1750230907],
      [0, "pause", 323042297],
      [0, "type", 1679138310],
      [0, "move", 710890165],
    ],
  ],
  [
    "a text stays whose name somebody exchanged with one that another device deletes",
    { devices: 2 },
    [
      [1, "create", 814056595],
      [1, "create", 1551845811],
      [0, "create", 1384401704],
      [0, "rest", 773315728],
      [0, "kill", 1679177852],
      [1, "delete", 285554274],
      [0, "swap", 773210310],
    ],
  ],
  [
    "a note stays deleted that was begun and deleted while another device was away",
    { devices: 3, indexed: [0] },
    [
      [1, "rest", 273621708],
      [0, "kill", 1865333749],
      [1, "create", 1256407296],
      [2, "type", 1841464611],
      [2, "create", 730948750],
      [0, "type", 2090958465],
      [1, "jot", 668157937],
      [1, "delete", 492507097],
      [2, "remove", 1497290012],
    ],
  ],
])("once a folder is shared no longer, %s", async (_, setup, steps) => {
  // Next to indexed, the setup can carry forgetful here, which one row alone uses: the one about a
  // note that was moved and whose name a new file has. A setup rebuilt from devices and indexed
  // would drop it without a word, and the case would pass or fail for another reason, so the
  // object is handed on whole.
  const { problem, log } = await play(stoppingSync, setup, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// Device 2 hides the note, device 1 exchanges it by a swap and, after a pause and some work, ends
// with a renew. "Wherever that went" is this swap: the private note no longer lies where it was
// when the new file comes. That the name was once a private note's must neither keep the new file
// from the others nor join the two.
it("a new file in a shared folder isn't the private note that had its name, wherever that went", async () => {
  const { problem, log } = await play(shareSync, { devices: 3 }, [
    [2, "create", 548965658],
    [1, "create", 790756116],
    [2, "connect", 221013455],
    [1, "rest", 866996384],
    [0, "edit", 1014577768],
    [2, "copy", 426849255],
    [1, "jot", 886990077],
    [0, "set", 1604780452],
    [1, "edit", 1107560960],
    [2, "hide", 1937372546],
    [1, "work", 1052738878],
    [1, "swap", 1865232281],
    [1, "pause", 500388850],
    [1, "work", 2133245709],
    [1, "renew", 1963830361],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// The edit of device 0 comes right before the renew of device 1, so those words are still on their
// way when the file they were meant for is replaced. Together with the test above this covers both
// sides of a name that changes hands: there the old file was private, here it was shared and
// somebody else was writing in it.
it("a new file has nothing that another person wrote into the one that had its name until just now", async () => {
  const { problem, log } = await play(shareSync, { devices: 2 }, [
    [1, "create", 2083318509],
    [0, "rest", 1600765365],
    [0, "edit", 909028275],
    [1, "renew", 396132407],
    [1, "rest", 601541718],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// The second row is the first one with more around it: the same five steps, with a fault of device
// 1 before them and a renew and some work after them. Its title, "the same if the others hear of
// the move first", only makes sense beside the first, so the two have to stay next to each other
// and be changed together. The remaining rows are independent of them.
it.each<readonly [string, readonly Step[]]>([
  [
    "a note that one device moves out of a shared folder while another one makes it private is one note",
    [
      [1, "create", 1889596194],
      [0, "rest", 975655814],
      [0, "hide", 1402743030],
      [1, "move", 1247749875],
      [0, "kill", 1465448208],
    ],
  ],
  [
    "the same if the others hear of the move first",
    [
      [1, "fault", 75644561],
      [1, "create", 1889596194],
      [0, "rest", 975655814],
      [0, "hide", 1402743030],
      [1, "move", 1247749875],
      [0, "kill", 1465448208],
      [1, "renew", 871298226],
      [1, "work", 81650523],
    ],
  ],
  [
    "a new file gets to everybody that takes the place of a private note in a shared folder",
    [
      [0, "createLong", 374823307],
      [1, "rest", 1368933314],
      [1, "move", 1310304754],
      [1, "hide", 682408890],
      [0, "jot", 1966606267],
      [1, "renew", 185214535],
    ],
  ],
  [
    "a note that somebody keeps although it was deleted joins the same note, which was only moved out of the shared folder",
    [
      [0, "create", 1254708025],
      [0, "rest", 321778858],
      [1, "full", 855505884],
      [0, "moveFolder", 764763496],
      [0, "set", 270482181],
      [1, "edit", 1733669878],
      [0, "connect", 533583162],
      [0, "choose", 1597894340],
    ],
  ],
  [
    "what came while a long note was leaving gets in after the next start, and the note goes on",
    [
      [1, "create", 479938416],
      [1, "move", 192369526],
      [1, "edit", 1904799739],
      [1, "set", 189978378],
      [1, "create", 1745344539],
      [1, "edit", 2078829063],
      [0, "rest", 1222025312],
      [0, "set", 1248453204],
      [0, "createLong", 225042031],
      [1, "move", 1731041665],
      [1, "edit", 1681477015],
      [1, "edit", 1533009873],
      [1, "rest", 565555276],
      [0, "move", 1608527886],
      [1, "move", 2118398253],
      [1, "set", 208551761],
      [1, "type", 700348380],
      [0, "swap", 1261198149],
      [1, "connect", 688125882],
      [1, "kill", 418053756],
    ],
  ],
])("%s", async (_, steps) => {
  // All rows have two devices and no indexed one. Titles are complete sentences, which is why the
  // title of the table is nothing but %s and a row can be about anything that folderSync has to
  // get right.
  const { problem, log } = await play(folderSync, { devices: 2 }, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// The middle column is one device's number and not a list. In the first row it is 1, and both
// devices move the note, device 0 even twice at the end. In the second it is 0, while device 1
// does nearly everything: it copies the note, moves it into the folder and copies again, so that a
// note and its copies have to be kept apart by the device that only receives them.
it.each<readonly [string, number, readonly Step[]]>([
  [
    "that another device has moved elsewhere at the same time",
    1,
    [
      [0, "createLong", 338059852],
      [1, "rest", 1426846951],
      [1, "edit", 1402141354],
      [1, "show", 1598895926],
      [1, "jot", 1434370425],
      [0, "disconnect", 2112814682],
      [1, "move", 1788583479],
      [0, "work", 1205296018],
      [0, "move", 736482295],
      [0, "move", 32425951],
      [1, "pause", 444924968],
    ],
  ],
  [
    "of which a copy stays outside",
    0,
    [
      [1, "createLong", 145514131],
      [1, "copy", 1670176583],
      [1, "rest", 1893409327],
      [1, "fault", 654160797],
      [1, "move", 397487475],
      [0, "work", 1423080086],
      [1, "copy", 17256154],
    ],
  ],
])("a note moves into a shared folder %s, and all devices have the same", async (_, indexed, steps) => {
  // The number is wrapped here because the setup wants a list. The 0 of the second row is a device
  // like any other and not a sign for none, so a test for truth before the wrapping would quietly
  // change that case.
  const { problem, log } = await play(folderSync, { devices: 2, indexed: [indexed] }, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// Device 1 connects in the second step and device 0 only in the eighth, after it has been full.
// Before that, device 1 has moved twice and removed something; right after it, device 0 moves and
// deletes while device 1 still types and creates. So the devices come to the share with different
// pasts, and the last edit is made by the one that came late.
it("somebody can choose a version of a note in conflict whose folder is shared since, and goes on changing", async () => {
  const { problem, log } = await play(ownerSync, { devices: 2 }, [
    [1, "create", 633046871],
    [1, "connect", 952305073],
    [1, "move", 1575339542],
    [1, "pause", 1654016028],
    [1, "move", 151499298],
    [0, "full", 348239363],
    [1, "remove", 1040123277],
    [0, "connect", 1621277419],
    [0, "move", 692828748],
    [0, "delete", 1066793322],
    [1, "type", 1297150086],
    [1, "create", 1176178674],
    [0, "rest", 763847632],
    [0, "edit", 474647662],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// Two cases with three devices that have only their setup in common. In the first, the flatten by
// device 2 comes near the end, after device 0 has moved a file away and been killed; it is the
// step that puts a file where a folder was. In the second, device 0 removes words both before and
// after its own move, and device 2 moves last, from a state that may still have them.
it.each<readonly [string, readonly number[], readonly Step[]]>([
  [
    "a file can have the name of a folder whose last file has just gone",
    [1],
    [
      [2, "create", 1941042277],
      [0, "rest", 1487546988],
      [2, "set", 1091595945],
      [1, "kill", 164569089],
      [1, "work", 280601427],
      [0, "move", 740250869],
      [2, "work", 447143332],
      [2, "createLong", 1027697932],
      [2, "create", 1539990510],
      [0, "kill", 1266526473],
      [1, "edit", 877464935],
      [2, "retouch", 684766474],
      [2, "flatten", 498220886],
      [2, "jot", 100301201],
    ],
  ],
  [
    "a word stays removed from a note that two devices move into a shared folder at the same time",
    [],
    [
      [2, "create", 379271656],
      [2, "rest", 1046489082],
      [2, "createLong", 1642262702],
      [0, "create", 1852292454],
      [0, "remove", 989264460],
      [1, "trouble", 168525469],
      [0, "move", 1987405004],
      [0, "remove", 1910105327],
      [0, "create", 1111898931],
      [2, "move", 88927308],
    ],
  ],
])("%s", async (_, indexed, steps) => {
  // indexed is a list here, [1] or an empty one, and goes into the setup as it is. In the table
  // about notes that move into a shared folder the column of the same name is a single number, so
  // a row can't be carried from one table to the other unchanged.
  const { problem, log } = await play(folderSync, { devices: 3, indexed }, steps);
  expect(problem, log.join("\n")).toBeNull();
});

// Device 0 hides the note, and device 1 already has its renew two steps later, with only a rest of
// device 2 between. Device 1 thus has a new file under the name while the news of the private note
// and its new place is still fresh. Elsewhere the new file must come as a file of its own and must
// not be written over the note.
it("a new file in the place of a private note that somebody has just moved doesn't replace that note elsewhere", async () => {
  const { problem, log } = await play(ownerSync, { devices: 3 }, [
    [0, "rest", 2004195688],
    [0, "create", 213512527],
    [2, "set", 1844794241],
    [0, "hide", 2022618013],
    [2, "rest", 477001372],
    [1, "renew", 651383786],
    [2, "jot", 1230683218],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// The copy and the hide are the last two steps and both belong to device 2, other than in the
// earlier test about a copy, where they are on two devices and shareSync is played. Here the copy
// is outside the folder and was made of a note that wasn't private yet. The two have the same text
// at that moment, so the text alone can't say which of them is meant.
it("a note that its owner makes private in a shared folder doesn't go into a copy that they have outside", async () => {
  const { problem, log } = await play(folderSync, { devices: 3 }, [
    [2, "create", 1486073339],
    [2, "rest", 1525790304],
    [1, "set", 2117126081],
    [0, "set", 1581027403],
    [2, "copy", 970054211],
    [2, "hide", 493788590],
  ]);
  expect(problem, log.join("\n")).toBeNull();
});

// The widest table for folderSync: each row brings its own setup and its whole title, so it takes
// cases for which the narrower ones above have no column. Many are about a hide or a show that
// meets a move, where two questions have to be answered separately: which note this is, and who
// may have it. In the row about a note that was deleted as it became private, for example, device
// 2 deletes, device 1 hides and device 2 shows, and one note has to be left of all that.
it.each<readonly [string, RunSetup, readonly Step[]]>([
  [
    "a deleted note doesn't come back where another one had its name and became private",
    { devices: 3 },
    [
      [0, "create", 1145063024],
      [0, "connect", 252986796],
      [1, "create", 518830442],
      [0, "jot", 2045762469],
      [1, "hide", 870114465],
      [0, "edit", 222032185],
      [0, "delete", 2013959259],
    ],
  ],
  [
    "a private note that can't have its name beside a shared one is sent as it changes, and only once",
    { devices: 3, indexed: [0, 2] },
    [
      [2, "create", 1977360500],
      [2, "create", 1155359771],
      [2, "rest", 873639372],
      [0, "hide", 315761843],
      [0, "type", 787946468],
      [2, "rest", 1568449210],
      [2, "create", 1188593776],
      [1, "move", 2069908996],
      [2, "set", 171164230],
    ],
  ],
  [
    "a shared note that gives way to a private one isn't sent to the vault for ever",
    { devices: 2 },
    [
      [1, "create", 1251304553],
      [0, "create", 352948971],
      [1, "move", 1923975840],
      [0, "rest", 725257829],
      [0, "create", 1870960224],
      [0, "set", 1321698216],
      [1, "connect", 891612949],
      [1, "move", 1638755685],
      [1, "retouch", 1931201844],
      [0, "disconnect", 1794923075],
      [1, "choose", 1733218327],
      [1, "move", 1863058248],
      [1, "type", 609938537],
      [0, "delete", 243637810],
      [1, "kill", 59445027],
      [0, "renew", 1016478563],
      [1, "hide", 1577398672],
    ],
  ],
  [
    "a private note that one device moves out of a shared folder while another one publishes it is one note",
    { devices: 3 },
    [
      [1, "create", 533186201],
      [1, "hide", 140510707],
      [0, "rest", 2144283015],
      [2, "show", 1706114912],
      [1, "moveFolder", 473579455],
    ],
  ],
  [
    "a note that leaves a shared folder is one note, also where another file has its name there by now",
    { devices: 3 },
    [
      [2, "create", 1863163026],
      [2, "move", 978920599],
      [1, "connect", 2039952928],
      [1, "createLong", 874624327],
      [2, "connect", 447995719],
      [1, "start", 1664863707],
      [0, "hide", 1743432032],
      [2, "hide", 641611436],
      [0, "pause", 29423462],
      [2, "jot", 1923619944],
      [1, "swap", 1910281629],
      [2, "edit", 1207642605],
    ],
  ],
  [
    "a note that followed into a shared folder, and is private, is still the one that others have",
    { devices: 3, indexed: [1] },
    [
      [2, "connect", 1178108598],
      [2, "create", 610343617],
      [2, "moveFolder", 1468329674],
      [1, "move", 1725525592],
      [1, "rest", 1926222441],
      [1, "edit", 172253484],
      [1, "jot", 378882832],
      [0, "start", 1892857932],
      [2, "type", 66039438],
      [1, "start", 1055002607],
      [1, "type", 1304693033],
      [0, "move", 666363024],
      [0, "kill", 301422031],
      [2, "set", 1453566562],
      [0, "jot", 1154923316],
      [0, "edit", 759203119],
      [2, "hide", 2117176608],
      [2, "hide", 1150484270],
    ],
  ],
  [
    "a note that has just followed into a shared folder can change places with another one",
    { devices: 2, indexed: [1] },
    [
      [1, "rest", 632568782],
      [0, "create", 1397057719],
      [0, "pause", 1398196967],
      [1, "fault", 125523708],
      [1, "remove", 703348748],
      [0, "delete", 958166832],
      [0, "create", 2111408104],
      [0, "rest", 1182562269],
      [0, "create", 2095180493],
      [1, "create", 1703556292],
      [1, "jot", 504511258],
      [1, "set", 1774426829],
      [0, "move", 1323569711],
      [1, "retouch", 1910707569],
      [0, "pause", 45384197],
      [0, "work", 510326250],
      [1, "create", 686310509],
      [1, "renew", 854311451],
      [0, "jot", 641587210],
      [0, "create", 1997311046],
      [1, "retouch", 1123758441],
      [1, "swap", 1180718723],
    ],
  ],
  [
    "somebody's choice to delete a private note counts, also where another file has its name",
    { devices: 3, indexed: [1, 2] },
    [
      [0, "create", 1669640587],
      [1, "rest", 2090671760],
      [2, "move", 2086707726],
      [2, "hide", 1106255187],
      [2, "copy", 1693765803],
      [0, "delete", 135087164],
      [2, "create", 1556956339],
      [0, "rest", 469450440],
      [2, "swap", 1365418067],
      [0, "type", 572078578],
      [0, "work", 7805926],
    ],
  ],
  [
    "a note that its owner deleted as it became private is one note once it is published again",
    { devices: 3 },
    [
      [2, "create", 1370711851],
      [2, "rest", 974467499],
      [2, "delete", 928916097],
      [1, "hide", 845637029],
      [0, "rest", 2121840699],
      [2, "show", 296740697],
    ],
  ],
  [
    "a note of one word without an id is itself again once its owner has emptied it, made it private and published it",
    { devices: 2 },
    [
      [0, "create", 423330240],
      [1, "rest", 1888937783],
      [0, "remove", 399462567],
      [0, "hide", 273391301],
      [0, "work", 1445649114],
      [0, "show", 685265339],
    ],
  ],
  [
    "a new file arrives that has the name of a private note which only passed through the shared folder",
    { devices: 3 },
    [
      [0, "create", 395173709],
      [2, "rest", 1925820538],
      [1, "disconnect", 162088930],
      [1, "hide", 941868823],
      [1, "move", 1680681336],
      [1, "renew", 358366467],
    ],
  ],
  [
    "a note is private on all devices when one has made it so while another moved it to where a private one lay",
    { devices: 2 },
    [
      [1, "create", 1028896861],
      [1, "rest", 1997302187],
      [0, "create", 279054434],
      [1, "hide", 1920794887],
      [0, "work", 2146668013],
      [0, "show", 951086805],
      [1, "jot", 1922357899],
      [1, "create", 1867338746],
      [1, "work", 1407188829],
      [0, "create", 17109120],
      [1, "work", 1648098638],
      [0, "createLong", 761570580],
      [0, "work", 1922606470],
      [1, "edit", 1100478609],
      [1, "set", 690638238],
      [0, "type", 268827549],
      [1, "work", 1365310449],
      [0, "move", 83708762],
      [1, "edit", 1355008427],
      [0, "create", 1103903209],
      [1, "edit", 1661714759],
      [1, "hide", 504355232],
      [0, "move", 1720003730],
      [1, "edit", 202951958],
      [0, "edit", 188818745],
    ],
  ],
  [
    "a file arrives that has taken the place of a note, also where that note went to the shared folder meanwhile",
    { devices: 3 },
    [
      [1, "create", 1417854206],
      [2, "createLong", 1825038973],
      [0, "rest", 1725793476],
      [1, "move", 537475400],
      [2, "work", 51710159],
      [0, "disconnect", 1216583084],
      [1, "move", 1166691064],
      [1, "edit", 107290599],
      [1, "swap", 1047033077],
      [1, "move", 1310889563],
      [2, "set", 1280472360],
      [0, "set", 36948821],
      [1, "create", 1373981795],
      [0, "connect", 882630970],
    ],
  ],
  [
    "a note lies in one place when two notes exchange theirs just as another device makes one of them private",
    { devices: 3, indexed: [1] },
    [
      [2, "create", 1973886042],
      [1, "create", 1162602305],
      [1, "move", 1029123405],
      [2, "create", 1445660549],
      [2, "create", 1906737787],
      [0, "rest", 1767679345],
      [1, "move", 1060681515],
      [2, "hide", 1729790769],
      [2, "create", 796372747],
      [1, "swap", 1495132287],
    ],
  ],
  [
    "a note that was moved to the name of one without an id reaches the other devices",
    { devices: 3, indexed: [1] },
    [
      [0, "create", 835000551],
      [0, "createLong", 1905653834],
      [0, "create", 2102352716],
      [2, "rest", 898766061],
      [1, "kill", 1592568709],
      [1, "swap", 1873836208],
      [1, "remove", 524486263],
      [1, "swap", 1279179107],
      [0, "set", 168703924],
      [0, "kill", 1746922332],
      [2, "hide", 696825292],
    ],
  ],
  [
    "a note stays that two devices have moved to the shared folder, and one of them on from there",
    { devices: 3 },
    [
      [2, "createLong", 2094246279],
      [1, "rest", 1925978945],
      [2, "move", 832966172],
      [1, "move", 1780635234],
      [1, "fault", 127956339],
      [1, "move", 1224151524],
    ],
  ],
  [
    "a note that comes just as its folder begins to be shared is one note",
    { devices: 3, indexed: [0] },
    [
      [1, "jot", 1081095909],
      [2, "edit", 875052196],
      [2, "type", 952108496],
      [2, "move", 265388408],
      [2, "edit", 340929553],
      [0, "copy", 954961735],
      [2, "trouble", 535158891],
      [1, "start", 1405266465],
      [0, "pause", 1154540460],
      [0, "connect", 1722278241],
      [1, "connect", 420120044],
      [1, "pause", 987022195],
      [1, "create", 867391671],
    ],
  ],
  [
    "a deleted note stays as it was where another device moves it into the folder, whatever went from it before",
    { devices: 2 },
    [
      [1, "rest", 340199774],
      [1, "create", 387700437],
      [0, "swap", 1845083039],
      [1, "connect", 415803815],
      [0, "disconnect", 1283992462],
      [0, "remove", 1982710486],
      [0, "move", 1885827029],
      [1, "move", 960977231],
      [0, "delete", 1472341453],
    ],
  ],
  [
    "what somebody types just as they choose the other version is kept",
    { devices: 2, indexed: [1] },
    [
      [0, "create", 1782868974],
      [1, "rest", 1342812046],
      [0, "edit", 717467450],
      [1, "renew", 1135538431],
      [1, "rest", 1206424326],
      [1, "type", 809305441],
      [1, "choose", 972659817],
    ],
  ],
  [
    "a word stays removed from a note that two devices take out of the folder, each to another place",
    { devices: 3 },
    [
      [2, "create", 255466451],
      [0, "rest", 1149490063],
      [2, "move", 2065708609],
      [1, "move", 1409067393],
      [1, "remove", 1351409770],
    ],
  ],
  [
    "no word goes from a note that one device moves into the folder and out of it, while another has it elsewhere",
    { devices: 2 },
    [
      [0, "create", 1031007330],
      [1, "rest", 870118189],
      [0, "set", 136045338],
      [1, "disconnect", 1838867557],
      [0, "move", 1913642380],
      [0, "edit", 1229074263],
      [1, "edit", 1808507976],
      [0, "rest", 249742098],
      [0, "move", 1586859643],
    ],
  ],
  [
    "what somebody writes in a note stays as they make it private and move it out, and another device makes it private, too",
    { devices: 2 },
    [
      [0, "create", 628388436],
      [0, "rest", 1368847740],
      [0, "hide", 2134048629],
      [0, "edit", 675016023],
      [1, "edit", 507071318],
      [1, "create", 207603641],
      [1, "disconnect", 1085437508],
      [1, "set", 1027218480],
      [1, "start", 1539162359],
      [1, "edit", 1416937],
      [0, "work", 1052755664],
      [0, "edit", 285925462],
      [1, "hide", 1667641075],
      [0, "move", 2095725311],
    ],
  ],
  [
    "a word stays removed from a note that moves into the folder as another one takes its name",
    { devices: 3 },
    [
      [0, "create", 73592588],
      [0, "create", 48203665],
      [2, "rest", 1957875038],
      [1, "remove", 1922193964],
      [1, "swap", 494070946],
      [1, "move", 1223633983],
    ],
  ],
])("%s", async (_, setup, steps) => {
  // folderSync is fixed for all rows, although several titles speak of private notes or of a share
  // that begins. The variant isn't chosen by the title's subject, and the same steps played with
  // ownerSync or shareSync would be another case.
  const { problem, log } = await play(folderSync, setup, steps);
  expect(problem, log.join("\n")).toBeNull();
});
