import { compareText } from "../../../shared/json/values";
import { scanFencesAndHeadings } from "../../note/text/headings";
import { FLASHCARD_REVIEWS_HEADING } from "./constants";

// A flashcard's note has a section with a line for each review.

/** Adds a line to the reviews in a flashcard's note, at the end of their section. */
export function appendFlashcardReview(body: string, logLine: string): string {
  const lineBreak = /\r?\n/.exec(body)?.[0] ?? "\n";
  const { headings, lines } = scanFencesAndHeadings(body);
  const place = headings.findIndex(isOfReviews);
  if (place < 0) {
    const start = body.trimEnd();
    const section = `## ${FLASHCARD_REVIEWS_HEADING}\n\n${logLine}\n`.replaceAll("\n", lineBreak);
    return start === "" ? section : start + lineBreak + lineBreak + section;
  }
  const next = headings.find(({ level }, index) => index > place && level <= 2)?.lineStart ?? lines.length;
  const source = body.split("\n");
  const heading = source
    .slice(0, headings[place]!.lineStart + 1)
    .join("\n")
    .trimEnd();
  const section = source
    .slice(headings[place]!.lineStart + 1, next)
    .join("\n")
    .trimEnd();
  const rest = source.slice(next).join("\n");
  const before = section.trim() === "" ? heading + lineBreak : heading + lineBreak + section;
  return before + lineBreak + logLine + lineBreak + (rest === "" ? "" : lineBreak + rest);
}

/** An earlier text of a flashcard with its reviews of now, and with those that only the earlier text has. */
export function withReviewsOf(earlier: string, present: string): string {
  const [before, now] = [findReviews(earlier), findReviews(present)];
  const missing = now.reviews.filter((review) => !before.reviews.includes(review));
  return missing.length === 0 ? earlier : withReviews(before.others, [...before.reviews, ...missing]);
}

/** The texts of two notes that become one, and the reviews of both, which stand below what else they say. */
export function takeOutReviews(
  target: string,
  source: string,
): { readonly texts: readonly [string, string]; readonly reviews: readonly string[] } {
  const found = [target, source].map((body) => {
    const { others, reviews } = findReviews(body);
    return { reviews, text: reviews.length === 0 ? body : others.replace(EMPTY_SECTION, "") };
  });
  return { texts: found.map(({ text }) => text) as [string, string], reviews: found.flatMap(({ reviews }) => reviews) };
}

/** The text with these reviews in their section, the earliest first. */
export function withReviews(body: string, reviews: readonly string[]): string {
  const lineBreak = /\r?\n/.exec(body)?.[0] ?? "\n";
  const inOrder = [...reviews].sort((a, b) => compareText(timeOf(a), timeOf(b)));
  return reviews.length === 0 ? body : appendFlashcardReview(body, inOrder.join(lineBreak));
}

const REVIEW = /^- \d{4}-\d\d-\d\d \d\d:\d\d: (?:again|hard|good|easy), next on \d{4}-\d\d-\d\d$/;
const EMPTY_SECTION = new RegExp(`^## ${FLASHCARD_REVIEWS_HEADING}\\s*(?![^])`, "m");

function timeOf(review: string): string {
  return review.slice(0, "- 2026-01-31 10:00".length);
}

/** The lines of a text that tell of reviews, and the text without them. */
function findReviews(body: string): { readonly others: string; readonly reviews: readonly string[] } {
  const { headings, lines } = scanFencesAndHeadings(body);
  const place = headings.findIndex(isOfReviews);
  const next = headings.find(({ level }, index) => index > place && level <= 2)?.lineStart ?? lines.length;
  const isReview = (line: string, at: number) =>
    at > headings[place]!.lineStart && at < next && REVIEW.test(line.trimEnd());
  if (place < 0) return { others: body, reviews: [] };
  return {
    others: body
      .split("\n")
      .filter((line, at) => !isReview(line, at))
      .join("\n"),
    reviews: lines.filter(isReview).map((line) => line.trimEnd()),
  };
}

function isOfReviews({ level, text }: { readonly level: number; readonly text: string }): boolean {
  return level === 2 && text === FLASHCARD_REVIEWS_HEADING;
}
