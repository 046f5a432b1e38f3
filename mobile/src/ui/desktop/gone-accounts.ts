import { services } from '../../core/services';
import type { StackRef } from '../stack-ref';
import { closePanel, shell } from './shell-store';

/** A Telegram account that is gone takes its screens along. */
export function closeGoneAccounts(pane: StackRef): () => void {
  const { accounts } = services().telegram;
  if (!accounts) return () => {};
  const listed = () => accounts.views.get().map(({ key }) => key);
  let known = listed();
  return accounts.views.subscribe(() => {
    const now = listed();
    const gone = known.filter((key) => !now.includes(key));
    known = now;
    if (gone.length === 0) return;
    const isGone = (route: { params?: Record<string, unknown> | undefined } | null) => gone.includes(String(route?.params?.['account']));
    for (const route of pane.routes()) if (isGone(route)) pane.navigation(route.key).goBack();
    if (isGone(shell.get().panel)) closePanel();
  });
}
