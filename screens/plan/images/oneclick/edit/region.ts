import type { PointerEvent } from 'react';

/** A part of an image, in shares of its width and height. */
export interface Region {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

/** Where the pointer is on the image. Beyond its edge, the nearest point counts. */
export function pointOn({ clientX, clientY, currentTarget }: PointerEvent): Point {
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  return { x: share((clientX - left) / width), y: share((clientY - top) / height) };
}

/** The region with these corners. None when it has no area. */
export function regionBetween(a: Point, b: Point): Region | undefined {
  const width = share(Math.abs(a.x - b.x));
  const height = share(Math.abs(a.y - b.y));
  return width > 0 && height > 0
    ? { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), width, height }
    : undefined;
}

/** From 0 to 1, with four decimals. */
function share(value: number): number {
  return Math.round(Math.min(Math.max(value, 0), 1) * 10_000) / 10_000;
}
