import { Text } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { useStore } from '../../../ui/use-store';
import { textIn } from '../../outbox/entry';
import type { OpenPlace } from './open-place';
import { useUnsent } from './unsent';

/** Shows the unsent text of a chat in which the user can no longer write, so that it can be copied. */
export function UnsendableText({ place }: { place: OpenPlace }) {
  const { text: color } = useTheme();
  const typed = useStore(place.draft.state, (state) => state.text);
  const unsent = useUnsent(place);
  const kept = unsent.map(({ content }) => (content.kind === 'file' ? content.words : textIn({ content }))?.text);
  const words = [...kept, typed].filter((each) => each?.trim());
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
