import { type CSSProperties, useRef } from 'react';
import { type Point, pointOn, type Region, regionBetween } from './region.ts';

interface Props {
  image: string | undefined;
  name: string;
  disabled: boolean;
  region: Region | undefined;
  choose(region: Region | undefined): void;
}

/** An image on which the seller draws a frame around what they want changed. A click without a drag removes it. */
export function RegionPicker({ image, name, disabled, region, choose }: Props) {
  const corner = useRef<Point>(null);
  const end = () => {
    corner.current = null;
  };
  return (
    <div
      className="edit-image"
      data-disabled={disabled}
      onPointerDown={event => {
        if (disabled || !event.isPrimary || event.button !== 0) return;
        // The drag goes on beyond the edge of the image, and of the window.
        event.currentTarget.setPointerCapture(event.pointerId);
        corner.current = pointOn(event);
        choose(undefined);
      }}
      onPointerMove={event => {
        if (corner.current && event.isPrimary) choose(regionBetween(corner.current, pointOn(event)));
      }}
      onLostPointerCapture={end}
    >
      {image && <img src={image} alt={name} draggable={false} />}
      {region && <span style={placeOf(region)} />}
    </div>
  );
}

function placeOf({ x, y, width, height }: Region): CSSProperties {
  const percent = (share: number) => `${share * 100}%`;
  return { left: percent(x), top: percent(y), width: percent(width), height: percent(height) };
}
