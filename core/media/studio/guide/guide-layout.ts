/** Where the tour's light falls and its card stands. All in pixels of the window. */

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

interface Room {
  width: number;
  height: number;
}

/** Around what is shown. */
const HALO = 8;
const EDGE = 8;
const CARD_GAP = 14;
const CARD_EDGE = 12;
const NARROW_EDGE = 10;
/** However tall the card is, so much of the page stays in sight above it. */
const NARROW_MIN_BOTTOM = 50;

/** How far the page has to scroll until the part can be seen; 0 when it can. On a phone the card covers the lower end. */
export function scrollDistance(part: Box, window: Room, align: "start" | "end", cardHeight?: number): number {
  const height = part.bottom - part.top;
  if (cardHeight === undefined) {
    const isSeen = part.top >= EDGE && part.bottom <= window.height - EDGE;
    return isSeen ? 0 : part.top - (window.height - height) / 2;
  }
  const top = NARROW_EDGE;
  const bottom = Math.max(NARROW_MIN_BOTTOM, window.height - cardHeight - CARD_GAP);
  const room = bottom - top;
  if (height > room) return align === "start" ? part.top - top : part.bottom - bottom;
  return part.top >= top && part.bottom <= bottom ? 0 : part.top - (top + (room - height) / 2);
}

/** `cardTop` is given on a phone, where the card lies along the lower edge. */
export function spotlight(part: Box, window: Room, cardTop?: number): Box {
  const [top, bottom] = cardTop === undefined ? [EDGE, window.height - EDGE] : [NARROW_EDGE, cardTop - NARROW_EDGE];
  return {
    left: Math.max(EDGE, part.left - HALO),
    right: Math.min(window.width - EDGE, part.right + HALO),
    top: Math.max(top, part.top - HALO),
    bottom: Math.min(bottom, part.bottom + HALO),
  };
}

/** Below the part, or above it where there is no room below. */
export function cardPlace(part: Box, card: Room, window: Room): { left: number; top: number } {
  const below = part.bottom + CARD_GAP;
  const above = Math.max(CARD_EDGE, part.top - CARD_GAP - card.height);
  return {
    left: Math.max(CARD_EDGE, Math.min(part.left, window.width - card.width - CARD_EDGE)),
    top: below + card.height > window.height - CARD_EDGE ? above : below,
  };
}
