/** Words that people look for, with parts of the names that the icon set gives to what they mean. */
const MEANINGS: readonly (readonly [words: string, names: RegExp])[] = [
  [
    "money cash price budget pay cost finance salary bank",
    /dollar|euro|pound-s|yen|coins|bankno|wallet|piggy|receipt|credit/,
  ],
  ["home house flat living furniture", /house|home|door|sofa|lamp|armchair|bath/],
  ["travel trip holiday vacation journey", /plane|luggage|^map|compass|tent|ship|train|globe|palm|backpack|hotel/],
  [
    "food meal eat cooking kitchen recipe restaurant",
    /utensil|pizza|salad|soup|cook|^egg|^ham|beef|fish|apple|carrot|sandwich|cake|croissant|banana|cherry/,
  ],
  ["drink bar", /coffee|beer|wine|milk|cup|martini|glass-water/],
  [
    "health doctor medicine hospital sick",
    /heart|pill|syringe|stethoscope|hospital|activity|thermometer|bandage|brain/,
  ],
  ["sport fitness exercise training gym", /dumbbell|bike|medal|trophy|volleyball|footprints|activity/],
  ["work job office business company", /briefcase|building|presentation|id-card|handshake/],
  ["school study learn university education", /graduation|book|pencil|school|library|backpack/],
  ["idea thought inspiration", /lightbulb|brain|sparkle/],
  ["person people family friend team", /user|contact|baby|person/],
  ["love like favourite", /heart|^star|thumbs-up/],
  ["write text", /^pen|pencil|feather|^type|text/],
  ["photo picture", /camera|image|gallery|aperture/],
  ["song sound", /music|headphones|guitar|^mic|speaker|volume|radio|disc/],
  ["movie cinema watch", /clapper|film|^tv|video|popcorn/],
  ["nature plant garden outside", /leaf|tree|flower|sprout|mountain|^sun|shrub|clover/],
  ["weather", /cloud|^sun|snow|wind|umbrella|thermometer/],
  ["animal pet", /^dog|^cat|^bird|^fish|rabbit|squirrel|snail|turtle|paw/],
  ["time deadline appointment", /clock|timer|hourglass|alarm|calendar/],
  ["important warning danger", /alert|siren|flame|shield/],
  ["secret private safe security password", /lock|^key|shield|eye-off|vault|fingerprint/],
  ["shop buy groceries", /shopping|store|basket|receipt/],
  ["computer program software", /code|terminal|laptop|monitor|cpu|braces|binary|server/],
  ["letter post", /mail|message|send|inbox|stamp/],
  ["call", /phone/],
  ["drive road", /^car|truck|fuel|^bus/],
  ["tool repair build craft", /hammer|wrench|drill|paint|brush|ruler|scissors|axe/],
  ["party birthday celebrate present", /cake|party|gift/],
  ["law contract court", /gavel|scale|signature|landmark/],
  ["science research experiment", /flask|microscope|atom|dna|telescope|test-tube|orbit/],
  ["sleep night", /moon|^bed/],
  ["done finished", /check|^flag/],
  ["goal aim", /target|^goal|crosshair|^flag/],
];

/** The words by which people look for an icon of this name. */
export function wordsForIcon(name: string): string {
  // Tests the name against each row and joins the words of all rows that match, in table order.
  // The name "heart", for instance, matches both the health row and the love row, so it yields
  // "health doctor medicine hospital sick love like favourite". A pattern part without ^ matches
  // anywhere in a name, whereas one with ^ has to stand at its start: "map-pin" belongs to travel,
  // but a name that merely ends in "map" doesn't. A name that matches no row yields an empty
  // string. The patterns are shared between calls, so they must stay without the g flag, which
  // would make `test` remember a position from one name to the next.
  return MEANINGS.flatMap(([words, names]) => (names.test(name) ? [words] : [])).join(" ");
}
