import {
  type ComponentPropsWithRef,
  type CSSProperties,
  type KeyboardEvent,
  type RefObject,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { useDismiss } from "./dismiss.ts";
import { moveFocusByKey } from "./listKeys.ts";
import { toPagePixels, viewSize } from "./measure.ts";
import { type Box, type Placement, type Position, placePopup } from "./place.ts";
import "./popup.css";

export type PopupAnchor = RefObject<Element | null> | Box;

export interface PopupProps extends ComponentPropsWithRef<"div"> {
  /** The trigger, whose own presses never count as outside, or a place such as that of a right click. */
  anchor: PopupAnchor;
  placement?: Placement;
  onClose(): void;
  /** Takes the focus when it opens, as menus do; a list beside a text field leaves it there. Default: true. */
  takesFocus?: boolean;
  /** At least as wide as the anchor. */
  matchWidth?: boolean;
}

/**
 * The one layer above the page: menus, lists, flyouts and notices are drawn in it. It stands at the end of
 * the document, keeps beside its anchor and within the window, and closes on a press outside, on Escape and
 * when the window loses the focus. The focus goes back to the anchor when it was inside.
 */
export function Popup(props: PopupProps) {
  const {
    anchor,
    placement,
    onClose,
    takesFocus = true,
    matchWidth,
    className,
    style,
    onKeyDown,
    ref,
    ...rest
  } = props;
  const ownRef = useRef<HTMLDivElement>(null);
  useImperativeHandle(ref, () => ownRef.current as HTMLDivElement);
  const anchorRef = useRef<Element | null>(null);
  const position = usePosition(anchor, ownRef, placement);
  useDismiss(true, onClose, ownRef, "current" in anchor ? anchor : anchorRef);
  useFocusInside(ownRef, anchor, takesFocus);

  const onKey = (event: KeyboardEvent<HTMLDivElement>) => {
    onKeyDown?.(event);
    if (!event.defaultPrevented && !isTextField(event.target)) moveFocusByKey(event, ownRef.current);
  };
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the caller gives the role
    <div
      tabIndex={-1}
      {...rest}
      ref={ownRef}
      className={`popup ${className ?? ""}`}
      style={{
        // Not "hidden" while it is measured: it could not take the focus then.
        ...(position ? positionStyle(position) : { left: -9999, top: 0 }),
        minWidth: matchWidth ? `max(var(--popup-min, 0px), ${widthOf(anchor)}px)` : undefined,
        ...style,
      }}
      onKeyDown={onKey}
    />,
    document.body,
  );
}

/** Measures before the first paint, and again whenever the anchor, the content or the window may have moved. */
function usePosition(
  anchor: PopupAnchor,
  popup: RefObject<HTMLElement | null>,
  placement: Placement | undefined,
): Position | null {
  const [position, setPosition] = useState<Position | null>(null);
  const { side, align, gap, shift, minRoom } = placement ?? {};
  useLayoutEffect(() => {
    const element = popup.current;
    if (!element) return;
    const place = () => {
      const size = { width: element.offsetWidth, height: naturalHeight(element) };
      const next = placePopup(boxOf(anchor), size, viewSize(), { side, align, gap, shift, minRoom });
      setPosition((last) =>
        last?.left === next.left && last.top === next.top && last.maxHeight === next.maxHeight ? last : next,
      );
    };
    const onScroll = (event: Event) => {
      if (!(event.target instanceof Node && element.contains(event.target))) place();
    };
    place();
    const watcher = new ResizeObserver(place);
    watcher.observe(element);
    window.addEventListener("resize", place);
    window.addEventListener("scroll", onScroll, true);
    return () => {
      watcher.disconnect();
      window.removeEventListener("resize", place);
      window.removeEventListener("scroll", onScroll, true);
    };
  }, [anchor, popup, side, align, gap, shift, minRoom]);
  return position;
}

/** Height that the popup wants, whatever room it was given last time. */
function naturalHeight(element: HTMLElement): number {
  const { scrollTop } = element;
  const room = element.style.getPropertyValue(ROOM);
  element.style.removeProperty(ROOM);
  const height = element.offsetHeight;
  element.style.setProperty(ROOM, room);
  element.scrollTop = scrollTop;
  return height;
}

const ROOM = "--popup-room";

function positionStyle({ left, top, maxHeight }: Position): CSSProperties {
  return { left, top, [ROOM]: `${maxHeight}px` } as CSSProperties;
}

function boxOf(anchor: PopupAnchor): Box {
  const box = "current" in anchor ? anchor.current?.getBoundingClientRect() : anchor;
  return toPagePixels(box ?? { left: 0, top: 0, right: 0, bottom: 0 });
}

function widthOf(anchor: PopupAnchor): number {
  const { left, right } = boxOf(anchor);
  return right - left;
}

function useFocusInside(
  popup: RefObject<HTMLElement | null>,
  anchor: PopupAnchor,
  takesFocus: boolean,
): void {
  const opened = useRef({ anchor, takesFocus });
  useLayoutEffect(() => {
    const element = popup.current;
    const { anchor: from, takesFocus: take } = opened.current;
    const before = document.activeElement;
    if (take && !element?.contains(before)) element?.focus({ preventScroll: true });
    return () => {
      if (!element?.contains(document.activeElement)) return;
      const back = "current" in from ? from.current : before;
      if (back instanceof HTMLElement) back.focus({ preventScroll: true });
    };
  }, [popup]);
}

function isTextField(target: EventTarget): boolean {
  return target instanceof HTMLElement && target.matches("input, textarea, [contenteditable]");
}
