import { Icon } from './icon';
import { Pressable } from './kit';
import { focusRing } from './theme';
import { MEDIA } from './tokens';

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };
/** These have their own use for the arrows; a player seeks with them. */
const OWN_ARROWS = 'input, textarea, video, [role="dialog"], [role="menu"], [role="slider"]';

/** Lets the arrow keys lead from picture to picture, wherever the keyboard is: a viewer also opens from beside it. */
export function listenArrows(go: (step: number) => void): () => void {
  const onKey = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    const held = event.altKey || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!step || held || event.defaultPrevented || (event.target as Element).closest(OWN_ARROWS)) return;
    event.preventDefault();
    go(step);
  };
  window.addEventListener('keydown', onKey);
  return () => window.removeEventListener('keydown', onKey);
}

/** Leads to the picture before or after this one. */
export const StepButton = ({ side, label, onPress }: { side: 'left' | 'right'; label: string; onPress: () => void }) => (
  <Pressable
    aria-label={label}
    title={label}
    onPress={onPress}
    style={({ hovered, focused }) => ({
      ...focusRing(focused, MEDIA.text),
      position: 'absolute',
      top: 'calc(50% - 22px)',
      [side]: 12,
      width: 44,
      height: 44,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: 22,
      backgroundColor: hovered ? MEDIA.control : MEDIA.overlay,
    })}
  >
    <Icon name={`chevron-${side}`} size={24} color={MEDIA.text} />
  </Pressable>
);
