import type { ReactNode } from 'react';
import { View } from '../../kit';
import { useTheme } from '../../theme';
import { RADIUS, SIZE } from '../../tokens';
import { Wallpaper } from '../../wallpaper';

const HEIGHT = 640;

/** The card for signing in and unlocking, on the wallpaper. */
export function AuthCard({ children }: { children?: ReactNode }) {
  const { panel, line, shadow } = useTheme();
  return (
    <Wallpaper style={{ flex: 1, alignItems: 'center', justifyContent: 'center', padding: 24 }}>
      <View
        role="main"
        style={{
          width: '100%',
          maxWidth: SIZE.authCard,
          height: '100%',
          maxHeight: HEIGHT,
          overflow: 'hidden',
          border: `1px solid ${line}`,
          borderRadius: RADIUS.card,
          backgroundColor: panel,
          boxShadow: `0 12px 40px ${shadow}`,
        }}
      >
        {children}
      </View>
    </Wallpaper>
  );
}
