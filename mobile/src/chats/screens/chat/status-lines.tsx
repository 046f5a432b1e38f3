import { Text, View } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { UNSEEN } from '../../../ui/unseen';
import { useStore } from '../../../ui/use-store';
import type { OpenPlace } from './open-place';
import { useIsToldInRow } from './unsent';

const LINE = { padding: '8px 16px 0', overflowWrap: 'anywhere' } as const;

/** What is under way and what went wrong, between the messages and the composer. */
export function StatusLines({ place }: { place: OpenPlace }) {
  const { muted, danger } = useTheme();
  const progress = useStore(place.files.status);
  const failure = useStore(place.error);
  const isTold = useIsToldInRow(place, failure);
  return (
    <View style={{ flex: 'none', textAlign: 'center', fontSize: TYPE.preview }}>
      {/* Not announced: it changes with every percent. */}
      {progress && <Text style={{ ...LINE, color: muted, fontVariantNumeric: 'tabular-nums' }}>{progress}</Text>}
      {/* What stands in a row as well is only read out here. */}
      <View aria-live="polite">{failure && <Text style={isTold ? UNSEEN : { ...LINE, color: danger }}>{failure}</Text>}</View>
    </View>
  );
}
