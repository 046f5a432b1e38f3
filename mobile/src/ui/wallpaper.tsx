import type { ComponentProps } from 'react';
import { View } from './kit';
import { useTheme } from './theme';
import { SIZE } from './tokens';

/** The dotted background behind chats and the sign-in card. */
export function Wallpaper({ style, ...rest }: ComponentProps<'div'>) {
  const { wallpaper, wallpaperDot } = useTheme();
  return (
    <View
      {...rest}
      style={{
        backgroundColor: wallpaper,
        backgroundImage: `radial-gradient(circle, ${wallpaperDot} 1.2px, transparent 1.2px)`,
        backgroundSize: `${SIZE.dot}px ${SIZE.dot}px`,
        ...style,
      }}
    />
  );
}
