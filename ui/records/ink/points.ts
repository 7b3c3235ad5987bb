import { INK_ALTITUDE_SCALE, INK_AZIMUTH_SCALE, INK_LIMITS, INK_POINT_SCALE, INK_PRESSURE_SCALE } from "./constants";
import { InkFormatError } from "./errors";
import type { InkChannels, InkPointSample } from "./types";

export interface EncodedInkPoints {
  readonly channels: InkChannels;
  readonly points: readonly number[];
  /** Where the first sample lies. The points only tell how the pen went on from there. */
  readonly origin: { readonly x: number; readonly y: number };
  readonly startMs: number;
}

/**
 * Turns captured samples into the numbers that a stroke stores: for each sample the way from the one before it, the
 * pressure, the time since then, and with tilt the two angles of the pen.
 */
export function encodeInkPoints(samples: readonly InkPointSample[], channels: InkChannels = "xypt"): EncodedInkPoints {
  const width = tupleWidth(channels);
  if (!Array.isArray(samples) || samples.length === 0) throw invalidPoints("Ink needs real samples");
  if (samples.length > INK_LIMITS.samplesPerStroke) throw tooManySamples();
  const points: number[] = [];
  let start: { x: number; y: number; time: number } | null = null;
  let [lastX, lastY, lastTime, lastTimeMs] = [0, 0, 0, 0];
  for (const sample of samples as readonly (InkPointSample | null)[]) {
    if (typeof sample !== "object" || sample === null || sample.predicted) {
      throw invalidPoints("Predictions are not stored samples");
    }
    const isWithinBounds =
      sample.timeMs >= lastTimeMs &&
      Math.abs(sample.x) <= INK_LIMITS.coordinate &&
      Math.abs(sample.y) <= INK_LIMITS.coordinate;
    if (!isWithinBounds) throw invalidPoints("Capture bounds exceeded");
    const x = Math.round(sample.x * INK_POINT_SCALE);
    const y = Math.round(sample.y * INK_POINT_SCALE);
    const time = Math.round(sample.timeMs);
    if (!start) {
      start = { x, y, time };
      [lastX, lastY, lastTime] = [x, y, time];
    }
    points.push(x - lastX, y - lastY, Math.round(sample.pressure * INK_PRESSURE_SCALE), time - lastTime);
    if (width === 6) points.push(...encodeTilt(sample));
    [lastX, lastY, lastTime, lastTimeMs] = [x, y, time, sample.timeMs];
  }
  validateInkPoints(points, channels);
  const origin = { x: start!.x / INK_POINT_SCALE, y: start!.y / INK_POINT_SCALE };
  return { channels, points, origin, startMs: start!.time };
}

function encodeTilt({ altitude = Number.NaN, azimuth = Number.NaN }: InkPointSample): [number, number] {
  const isTilt = altitude >= 0 && altitude <= Math.PI / 2 && azimuth >= 0 && azimuth <= 2 * Math.PI;
  if (!isTilt) throw invalidPoints("Missing or invalid tilt");
  return [
    Math.round((altitude * INK_ALTITUDE_SCALE) / (Math.PI / 2)),
    Math.round((azimuth * INK_AZIMUTH_SCALE) / (2 * Math.PI)) % INK_AZIMUTH_SCALE,
  ];
}

/** What the points of a stroke amount to. The bounds are those of the samples, seen from the first one. */
export interface InkPointSummary {
  readonly count: number;
  readonly duration: number;
  readonly minX: number;
  readonly minY: number;
  readonly maxX: number;
  readonly maxY: number;
}

export function validateInkPoints(points: readonly number[], channels: InkChannels): InkPointSummary {
  const width = tupleWidth(channels);
  if (!Array.isArray(points) || points.length === 0 || points.length % width !== 0) {
    throw invalidPoints("Misaligned or empty point tuples");
  }
  const count = points.length / width;
  if (count > INK_LIMITS.samplesPerStroke) throw tooManySamples();
  for (let index = 0; index < points.length; index++) {
    if (Number.isSafeInteger(points[index])) continue;
    throw invalidPoints(
      index in points ? "Point channels must be safe integer values" : "Points must be a plain dense array",
    );
  }
  if (points[0] !== 0 || points[1] !== 0 || points[3] !== 0) {
    throw invalidPoints("First point must reset geometry and time");
  }
  const reach = INK_LIMITS.coordinate * INK_POINT_SCALE;
  let [x, y, duration, minX, minY, maxX, maxY] = [0, 0, 0, 0, 0, 0, 0];
  for (let index = 0; index < points.length; index += width) {
    const pressure = points[index + 2]!;
    const elapsed = points[index + 3]!;
    if (pressure < 0 || pressure > INK_PRESSURE_SCALE || elapsed < 0) {
      throw invalidPoints("Invalid pressure or time channel");
    }
    if (width === 6) {
      const altitude = points[index + 4]!;
      const azimuth = points[index + 5]!;
      if (altitude < 0 || altitude > INK_ALTITUDE_SCALE || azimuth < 0 || azimuth >= INK_AZIMUTH_SCALE) {
        throw invalidPoints("Invalid tilt channels");
      }
    }
    x += points[index]!;
    y += points[index + 1]!;
    duration += elapsed;
    if (Math.abs(x) > reach || Math.abs(y) > reach || duration > INK_LIMITS.durationMs) {
      throw invalidPoints("Accumulated sample bounds exceeded");
    }
    if (x < minX) minX = x;
    else if (x > maxX) maxX = x;
    if (y < minY) minY = y;
    else if (y > maxY) maxY = y;
  }
  return {
    count,
    duration,
    minX: minX / INK_POINT_SCALE,
    minY: minY / INK_POINT_SCALE,
    maxX: maxX / INK_POINT_SCALE,
    maxY: maxY / INK_POINT_SCALE,
  };
}

/** Of the points of strokes that a sheet holds, which never change. */
const knownSummaries = new WeakMap<readonly number[], InkPointSummary>();

/** Checks the points of a stroke that becomes part of a sheet. Nobody needs to look through them again for that. */
export function acceptInkPoints(points: readonly number[], channels: InkChannels): void {
  knownSummaries.set(points, validateInkPoints(points, channels));
}

/** Whether points belong to a stroke of a sheet. What is computed of them may be kept then. */
export function areAcceptedInkPoints(points: readonly number[]): boolean {
  return knownSummaries.has(points);
}

export function summarizeInkPoints(points: readonly number[], channels: InkChannels): InkPointSummary {
  return knownSummaries.get(points) ?? validateInkPoints(points, channels);
}

/**
 * Calls with each sample of a stroke: positions seen from the first one, times since then, and the angles of the pen
 * where they were kept. Makes no objects: a page has a million samples.
 */
export function decodeInkPoints(
  points: readonly number[],
  channels: InkChannels,
  visit: (x: number, y: number, pressure: number, altitude?: number, azimuth?: number, timeMs?: number) => void,
): void {
  summarizeInkPoints(points, channels);
  const width = tupleWidth(channels);
  let [x, y, timeMs] = [0, 0, 0];
  for (let index = 0; index < points.length; index += width) {
    x += points[index]!;
    y += points[index + 1]!;
    timeMs += points[index + 3]!;
    const hasTilt = width === 6;
    visit(
      x / INK_POINT_SCALE,
      y / INK_POINT_SCALE,
      points[index + 2]! / INK_PRESSURE_SCALE,
      hasTilt ? (points[index + 4]! * (Math.PI / 2)) / INK_ALTITUDE_SCALE : undefined,
      hasTilt ? (points[index + 5]! * 2 * Math.PI) / INK_AZIMUTH_SCALE : undefined,
      timeMs,
    );
  }
}

function tupleWidth(channels: InkChannels): 4 | 6 {
  if (channels === "xypt") return 4;
  if (channels === "xypt-tilt") return 6;
  throw new InkFormatError("invalid-model", "Unknown stroke channels");
}

function invalidPoints(message: string): InkFormatError {
  return new InkFormatError("invalid-points", message);
}

function tooManySamples(): InkFormatError {
  return new InkFormatError("too-large", "Stroke sample limit exceeded");
}
