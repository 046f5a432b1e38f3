import { useState } from 'react';
import { services } from '../../../../core/services';
import { t } from '../../../../i18n';
import { useLocale } from '../../../../i18n/use-locale';
import { Field, Form, Hint, Screen, useAction } from '../../../screen-kit';

export function PasswordSettingsScreen() {
  useLocale();
  const { busy, error, run, setError } = useAction();
  const [current, setCurrent] = useState('');
  const [next, setNext] = useState('');
  const [repeat, setRepeat] = useState('');
  const [done, setDone] = useState(false);
  const save = async () => {
    setDone(false);
    if (next !== repeat) return setError(() => t('password_mismatch'));
    await run(async () => {
      await services().session.changeOwnPassword(current, next);
      for (const empty of [setCurrent, setNext, setRepeat]) empty('');
      setDone(true);
    });
  };
  return (
    <Screen top>
      <Hint>{t('settings_password_hint')}</Hint>
      <Form title={t('password_save')} ready={current !== '' && next !== ''} busy={busy} error={error} onSubmit={() => void save()}>
        <Field label={t('password_current')} value={current} onText={setCurrent} type="password" autoComplete="current-password" />
        <Field label={t('password_new')} value={next} onText={setNext} type="password" autoComplete="new-password" />
        <Field label={t('password_repeat')} value={repeat} onText={setRepeat} type="password" autoComplete="new-password" />
        <div aria-live="polite" style={{ display: 'contents' }}>
          {done && <Hint>{t('settings_password_done')}</Hint>}
        </div>
      </Form>
    </Screen>
  );
}
