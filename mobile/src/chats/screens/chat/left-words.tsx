import { Text } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { useStore } from '../../../ui/use-store';
import type { Draft } from '../../outbox/draft';

/** Whoever was writing when that ended may want the words elsewhere. */
export function LeftWords({ draft }: { draft: Draft }) {
  const { text: color } = useTheme();
  const text = useStore(draft.state, (state) => state.text);
  if (text.trim() === '') return null;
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
      {text}
    </Text>
  );
}
