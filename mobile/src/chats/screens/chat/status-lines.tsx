import { Text, View } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { TYPE } from '../../../ui/tokens';
import { VISUALLY_HIDDEN } from '../../../ui/visually-hidden';
import { useStore } from '../../../ui/use-store';
import type { OpenPlace } from './open-place';
import { useIsShownInUnsentRow } from './unsent';

const LINE = { padding: '8px 16px 0', overflowWrap: 'anywhere' } as const;

/** The progress and the last error, between the messages and the composer. */
export function StatusLines({ place }: { place: OpenPlace }) {
  const { muted, danger } = useTheme();
  const progress = useStore(place.files.status);
  const failure = useStore(place.error);
  const isTold = useIsShownInUnsentRow(place, failure);
  return (
    <View style={{ flex: 'none', textAlign: 'center', fontSize: TYPE.preview }}>
      {/* Not a live region: the text changes with every percent. */}
      {progress && <Text style={{ ...LINE, color: muted, fontVariantNumeric: 'tabular-nums' }}>{progress}</Text>}
      {/* If a row already shows the error, this line is only for screen readers. */}
      <View aria-live="polite">{failure && <Text style={isTold ? VISUALLY_HIDDEN : { ...LINE, color: danger }}>{failure}</Text>}</View>
    </View>
  );
}
