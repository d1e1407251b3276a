import { type ComponentProps, useCallback, useRef, useState } from "react";
import { idleTime } from "@/lib/hand-back-thread";
import { ListPart } from "./list-part";
import { atUsualSize } from "./rem";
import { watchDistance } from "./shared-intersections";

/** Some ten screens: whoever reads back and forth finds everything as it was. */
const watchLeaving = watchDistance(8000);

/** Who leaps to the end of a list leaves a hundred parts behind: each has a moment of its own. */
let turns = Promise.resolve();

/**
 * A part of a list of which people may read hundreds. What they have left far behind is bare text again, so that the
 * page stays quick, and is quickly left. Where they did something, it stays as they left it.
 */
export function PassingPart({
  as: Element = "div",
  stays = false,
  wanted,
  atOnce = false,
  height,
  children,
  ...rest
}: ComponentProps<typeof ListPart> & { stays?: boolean }) {
  const [left, setLeft] = useState<{ times: number; height: number }>();
  const isTouched = useRef(false);
  const touch = () => {
    isTouched.current = true;
  };
  const follow = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined;
    let isFar = false;
    return watchLeaving(element, ({ isIntersecting, boundingClientRect }) => {
      isFar = !isIntersecting && boundingClientRect.height > 0;
      if (!isFar) return;
      const height = atUsualSize(boundingClientRect.height);
      turns = turns.then(idleTime).then(() => {
        if (isFar && !isTouched.current) setLeft((before) => ({ times: (before?.times ?? 0) + 1, height }));
      });
    });
  }, []);
  return (
    <ListPart
      key={left?.times}
      as={Element}
      wanted={wanted}
      {...rest}
      height={left?.height ?? height}
      atOnce={atOnce && left === undefined}
    >
      {() => (
        <Element
          ref={stays || wanted ? undefined : follow}
          onPointerDownCapture={touch}
          onFocusCapture={touch}
        >
          {children()}
        </Element>
      )}
    </ListPart>
  );
}
