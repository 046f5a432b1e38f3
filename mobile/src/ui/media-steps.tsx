import { Icon } from './icon';
import { Pressable } from './kit';
import { focusRing } from './theme';
import { MEDIA } from './tokens';

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };
/** Elements that use the arrow keys themselves, such as a video player for seeking. */
const OWN_ARROWS = 'input, textarea, video, [role="dialog"], [role="menu"], [role="slider"]';

/** Listens for the arrow keys in the whole window, to step through the pictures: the focus may be outside the viewer. */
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

/** The button for the previous or next picture. */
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
