import { useLayoutEffect } from 'react';
import type { ScreenProps } from '../../ui/stack';

/** The group call under way. Without one it closes at once, and none can be joined yet. */
export function GroupCallScreen({ navigation }: ScreenProps) {
  useLayoutEffect(() => navigation.goBack(), [navigation]);
  return null;
}
