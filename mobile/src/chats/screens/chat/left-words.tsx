import { Text } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { useStore } from '../../../ui/use-store';
import { spotKey, textOf } from '../../outbox/entry';
import type { OpenPlace } from './open-place';

/** Whoever was writing when that ended may want the words elsewhere, and so what could not be sent before. */
export function LeftWords({ place: { outbox, conversation, draft } }: { place: OpenPlace }) {
  const { text: color } = useTheme();
  const typed = useStore(draft.state, (state) => state.text);
  const entries = useStore(outbox.entries, (all) => all);
  const unsent = entries.filter(({ at, step, watched }) => step === 'failed' && !watched && spotKey(at) === spotKey(conversation));
  const words = [...unsent.map(textOf), typed].filter((each) => each?.trim());
  if (words.length === 0) return null;
  return (
    <Text
      dir="auto"
      style={{
        flex: 'none',
        maxHeight: 120,
        padding: 10,
        overflowY: 'auto',
        overflowWrap: 'anywhere',
        whiteSpace: 'pre-wrap',
        userSelect: 'text',
        fontSize: TYPE.message,
        textAlign: 'center',
        color,
      }}
    >
      {words.join('\n\n')}
    </Text>
  );
}
