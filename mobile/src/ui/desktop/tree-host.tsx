import { useState } from 'react';
import { navigationRef } from '../navigation-ref';
import type { RouteRef } from '../nav';
import { dispatchUnhandled } from './pane';
import { screensOf } from './registry';
import { HeaderButton } from '../stack-header';
import { Stack } from '../stack';
import { StackRef } from '../stack-ref';

export interface TreeHostProps {
  tree: 'panel' | 'settings';
  /** The first route of the stack. */
  route: RouteRef;
  onClose: () => void;
  closeLabel: string;
}

/** The stack of the panel or of the settings. */
export function TreeHost({ tree, route, onClose, closeLabel }: TreeHostProps) {
  const [stack] = useState(() => new StackRef());
  return (
    <Stack
      stack={stack}
      screens={screensOf(tree)}
      initial={route}
      onUnhandled={(action) => dispatchUnhandled(action, tree, navigationRef)}
      rootButton={<HeaderButton icon="x" label={closeLabel} onPress={onClose} />}
    />
  );
}
