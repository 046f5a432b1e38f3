import { StackRef } from '../ui/desktop/stack-ref';

/** The pane's stack, for everything that navigates or reads the current route outside a screen. */
export const navigationRef = new StackRef();
