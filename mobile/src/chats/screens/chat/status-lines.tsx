import type { Store } from '../../../core/store';
import { Text, View } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { useStore } from '../../../ui/use-store';

const LINE = { padding: '8px 16px 0', overflowWrap: 'anywhere' } as const;

/** What is under way and what went wrong, between the messages and the composer. */
export function StatusLines({ status, error }: { status: Store<string | null>; error: Store<string | null> }) {
  const { muted, danger } = useTheme();
  const progress = useStore(status, (text) => text);
  const failure = useStore(error, (text) => text);
  return (
    <View style={{ flex: 'none', textAlign: 'center', fontSize: TYPE.preview }}>
      {/* Not announced: it changes with every percent. */}
      {progress && <Text style={{ ...LINE, color: muted, fontVariantNumeric: 'tabular-nums' }}>{progress}</Text>}
      <View aria-live="polite">{failure && <Text style={{ ...LINE, color: danger }}>{failure}</Text>}</View>
    </View>
  );
}
