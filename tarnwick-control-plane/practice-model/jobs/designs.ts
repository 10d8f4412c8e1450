/** Designs by plain rules: the words of a brief go into the texts of a template, and simple wishes are followed. */
import { ASSIST_SYSTEM, CREATE_SYSTEM, readWish } from "../../design/boards/designer/designer.ts";
import type { ToldBoard, ToldLayer } from "../../design/boards/designer/format.ts";
import { type ModuleJob, type ModuleQuestion, PRACTICE_LABEL } from "./modules.ts";

const boardOf = ({ data }: ModuleQuestion): ToldBoard => JSON.parse(data[0]?.text ?? "{}");
const ADDRESS =
  /\b[\w.+-]+@[\w-]+\.[\w.]+\b|\b(https?:\/\/)?[\w-]+\.(com|org|net|io|dev|app|shop|eu|de|co\.uk)\b\S*/i;
const capitalize = (text: string) =>
  ADDRESS.exec(text)?.index === 0 ? text : text.charAt(0).toUpperCase() + text.slice(1);

/** "Make a poster that announces our", which is said to the designer and not to the reader. */
const ORDER =
  /^(please\s+)?(announce|promote|advertise|present|introduce|invite( people| everybody)? to|(make|create|design|write|draw) (me )?(an? |the )?[\w -]*?(poster|post|flyer|slide|banner|story|card|invitation|ad|page|screen|board|design)( for| about| that (announces|promotes|invites to))?)\s+((our|the|a|an|my)\s+)?/i;
/**
 * Not a hard limit: above it a headline may be cut at more connecting words, but one without such
 * a word stays long.
 */
const HEADLINE_LENGTH = 42;

/**
 * The first match wins, so the order is a ranking: a brief with both "sale" and "new" gets "Shop
 * now".
 */
const ACTIONS: readonly (readonly [RegExp, string])[] = [
  [/\b(sale|% off|discount|offer|shop)\b|%/i, "Shop now"],
  [
    /\b(party|event|evening|concert|workshop|webinar|meetup|conference|opening|invit\w*)\b/i,
    "Save your seat",
  ],
  [/\b(hiring|job|join our|career|vacanc\w*)\b/i, "Apply now"],
  [/\b(launch\w*|new|release\w*|app|beta)\b/i, "Take a look"],
];

/** What the brief says, from the loudest to the quietest. */
function readBrief(brief: string, hasEyebrow: boolean) {
  // A period ends a part just before a space or the end, so numbers such as 3.5 stay whole. Dashes
  // need a space on both sides, which spares hyphenated words.
  const [first = "", ...rest] = brief
    .replace(ORDER, "")
    .split(/[:;\n]|[.!?](?=\s|$)|\s[–—-]\s/)
    .map((part) => part.trim())
    .filter(Boolean);
  // "Spring sale: 30% off everything" names the occasion before it says what matters.
  const [eyebrow, main] =
    hasEyebrow && rest.length > 0 && first.length <= 30 ? [first, rest.shift() ?? ""] : ["", first];
  // The search skips the first 14 characters so that the headline keeps some length. The index
  // counts from there, hence the 14 + cut below.
  const cut =
    main.length > 14 ? main.slice(14).search(/,? (until|from|on|at|with|for|because|so that|and) /i) : -1;
  // Up to 42 characters, just a word such as "on" or "from" cuts. "Summer concert in the park on
  // Friday" has 36, cut is 12, and it becomes the headline "Summer concert in the park" with "On
  // Friday" as the first detail.
  const isCut =
    cut >= 0 && (main.length > HEADLINE_LENGTH || /until|from|on|at/.test(main.slice(14 + cut, 20 + cut)));
  const headline = isCut ? main.slice(0, 14 + cut) : main;
  const tail = isCut ? main.slice(14 + cut).replace(/^,?\s+/, "") : "";
  return {
    eyebrow: eyebrow.toUpperCase(),
    headline: capitalize(headline),
    details: [tail, ...rest].filter(Boolean).map(capitalize),
    address: ADDRESS.exec(brief)?.[0],
    discount: /\b\d+ ?%/.exec(brief)?.[0],
    action: ACTIONS.find(([pattern]) => pattern.test(brief))?.[1] ?? "Learn more",
  };
}

function create(question: ModuleQuestion) {
  const texts = boardOf(question).layers.filter(({ type }) => type === "text");
  const has = (name: string) => texts.some(({ id }) => id === name);
  const brief = readBrief(readWish(question.prompt), has("eyebrow"));
  const { eyebrow, headline, details, address, action, discount } = brief;
  // A copy that the loop uses up, so the order of the layers counts. With "On Friday" and "Free
  // entry", a date layer ahead of details takes the first and details the second; behind it, date
  // finds nothing and is removed.
  const left = [...details];
  const words: Record<string, string | undefined> = {
    eyebrow,
    headline,
    "action-label": action,
    footer: address,
    mark: "“",
    ...(discount && { "badge-text": `−${discount}` }),
  };
  const change: object[] = [];
  const remove: string[] = [];
  // Texts beyond these are the template's own prompts for what else belongs there.
  for (const { id } of texts) {
    if (id === "date") words[id] = left.shift();
    if (id === "details") words[id] = left.splice(0).join(". ");
    // Being a key matters here, not the value. A footer without an address has a key with no value
    // and is removed, while an id with no key, such as badge-text without a discount, is left as
    // it is.
    if (!(id in words)) continue;
    if (words[id]) change.push({ id, text: words[id] });
    else remove.push(id);
  }
  const add = has("headline")
    ? []
    : [{ type: "text", x: 80, y: 80, w: 900, text: headline, size: 96, weight: 800 }];
  return {
    title: `${headline.slice(0, 60)} (by the practice model)`,
    change,
    remove,
    add,
    summary: PRACTICE_LABEL,
  };
}

const COLORS: Record<string, string> = {
  black: "#111116",
  white: "#FFFFFF",
  gray: "#8A8A94",
  grey: "#8A8A94",
  red: "#D92D2D",
  orange: "#F2711C",
  yellow: "#F7C325",
  green: "#1E8E4E",
  teal: "#0F8B8D",
  blue: "#1F5FE0",
  purple: "#7C3AED",
  pink: "#E64980",
};

/** The texts that a wish is about: by a word of their name, else the largest. */
function meant(wish: string, texts: readonly ToldLayer[]): ToldLayer[] {
  if (/\b(all|every)\b.*\btexts?\b/i.test(wish)) return [...texts];
  const words: string[] = wish.toLowerCase().match(/[a-z]+/g) ?? [];
  // Any word of a group stands for the others: the id "action-label" is found by "button". The
  // part "label" itself is passed over.
  const aliases = [
    ["headline", "title", "heading"],
    ["details", "subtitle", "description", "text"],
    ["action", "button"],
  ];
  const named = texts.filter(({ id }) => {
    const parts = id.toLowerCase().split("-");
    const names = parts.flatMap((part) => aliases.find((group) => group.includes(part)) ?? part);
    return names.some((name) => name !== "label" && words.includes(name));
  });
  if (named.length > 0) return named.slice(0, 1);
  return texts.toSorted((one, other) => (other.size ?? 0) - (one.size ?? 0)).slice(0, 1);
}

/** Each wish that is understood, and how it is followed. */
function follow(wish: string, board: ToldBoard) {
  // The first check below that fits returns, so one wish gives one kind of step. Null tells assist
  // that nothing was understood.
  const texts = board.layers.filter(({ type }) => type === "text");
  const targets = meant(wish, texts);
  // The order of COLORS decides, not that of the wish: "from blue to red" gives red.
  const color = COLORS[Object.keys(COLORS).find((name) => new RegExp(`\\b${name}\\b`, "i").test(wish)) ?? ""];
  const quoted = /["“'](.+?)["”']/.exec(wish)?.[1];
  const each = (look: (layer: ToldLayer) => object) => ({
    change: targets.map((layer) => ({ id: layer.id, ...look(layer) })),
  });
  if (/\bbackground\b/i.test(wish) && color) return { background: color };
  // Stands ahead of the check for quoted text, so that the quote in a wish to add a button names
  // the new text instead of replacing an existing one.
  if (/\b(call to action|button)\b/i.test(wish) && /\badd\b/i.test(wish)) {
    const [largest] = meant("", texts);
    // The new text shares the `in` of the largest one if that is set. Otherwise it goes 24 below
    // the lowest edge: texts ending at 300 and 700 put it at 724.
    const place = largest?.in
      ? { in: largest.in }
      : { x: largest?.x ?? 80, y: Math.max(0, ...texts.map(({ y, h }) => y + h)) + 24 };
    const look = { size: Math.round((largest?.size ?? 80) / 3), weight: 700, color: largest?.color };
    return { add: [{ type: "text", text: `${quoted ?? "Find out more"} →`, ...place, ...look }] };
  }
  if (/\b(remove|delete)\b/i.test(wish)) return { remove: targets.map(({ id }) => id) };
  if (quoted) return each(() => ({ text: quoted }));
  if (/\b(bigger|larger|big|large)\b/i.test(wish))
    return each(({ size = 32 }) => ({ size: Math.round(size * 1.25) }));
  if (/\b(smaller|small)\b/i.test(wish)) return each(({ size = 32 }) => ({ size: Math.round(size * 0.8) }));
  if (/\bbold(er)?\b/i.test(wish)) return each(() => ({ weight: 800 }));
  if (color) return each(() => ({ color }));
  return null;
}

function assist(question: ModuleQuestion) {
  const board = boardOf(question);
  // Each piece is followed alone against the unchanged board: in "make the headline bigger and
  // red", the piece "red" names no text and so goes to the largest one.
  const wishes = readWish(question.prompt).split(/\band\b|[,.;\n]/i);
  const steps = wishes.map((wish) => follow(wish, board)).filter((step) => step !== null);
  const all = (key: "change" | "add" | "remove") =>
    steps.flatMap((step) => (key in step ? step[key as never] : []));
  const background = steps.map((step) => ("background" in step ? step.background : undefined)).find(Boolean);
  const help =
    "Nothing was changed: this understands “make the headline bigger”, colors, texts in quotation marks, “remove …” and “add a call to action”.";
  return {
    change: all("change"),
    add: all("add"),
    remove: all("remove"),
    ...(background && { background }),
    summary: steps.length > 0 ? PRACTICE_LABEL : `${help} ${PRACTICE_LABEL}`,
  };
}

export const designJobs: readonly ModuleJob[] = [
  [CREATE_SYSTEM, create],
  [ASSIST_SYSTEM, assist],
];
