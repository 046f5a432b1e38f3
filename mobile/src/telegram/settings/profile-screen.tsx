import { useState } from 'react';
import { pickProfilePhoto } from '../../desktop/files-picker';
import { t } from '../../i18n';
import { checkUsername, saveProfile, setPhoto, usernameProblem, type ProfileValues, type td, type TdClient } from '../../tg-core';
import { Button, Field, Form, Hint, Screen, useAction } from '../../ui/screen-kit';
import { useStore } from '../../ui/use-store';
import { watchUser } from '../../ui/user-here';
import { accountPage, type AccountPageProps } from '../account-page';
import { useSection } from './section';

const BIO_LENGTH = 70;

/** Edits the user's name, bio, username and photo in Telegram. */
export const TgProfileEditScreen = accountPage((props) => {
  const { account } = props;
  const me = useStore(account.core.revision, () => account.me);
  return me && <Profile {...props} me={me} />;
});

const namesOf = ({ first_name, last_name, usernames }: td.user): Omit<ProfileValues, 'bio'> => ({
  first: first_name,
  last: last_name,
  username: usernames?.editable_username ?? '',
});

const readBio = async (client: TdClient, me: number): Promise<string> =>
  (await client.invoke({ '@type': 'getUserFullInfo', user_id: me })).bio?.text ?? '';

function Profile({ navigation, account, me }: AccountPageProps & { me: td.user }) {
  const { client } = account;
  // Only the edited fields. The others follow changes made on the user's other devices.
  const [typed, setTyped] = useState<Partial<ProfileValues>>({});
  const names = { ...namesOf(me), ...typed };
  const { value: bio, failed, load } = useSection(() => readBio(client, me.id));
  const saving = useAction();
  const photo = useAction();
  const type = (part: Partial<ProfileValues>) => setTyped((old) => ({ ...old, ...part }));

  /** Returns the reason why Telegram would refuse the new username, or null. */
  const refusal = async ({ username }: typeof typed) => {
    if (!username || username === namesOf(me).username) return null;
    if (usernameProblem(username)) return 'tg_profile_username_format';
    const { id } = await client.invoke({ '@type': 'createPrivateChat', user_id: me.id, force: false });
    const check = await checkUsername(client, id, username);
    return check === 'ok' ? null : (`tg_profile_username_${check}` as const);
  };
  const save = async () => {
    const isHere = watchUser();
    const refused = await refusal(typed);
    if (refused) return saving.setError(() => t(refused));
    const now = { ...namesOf(account.me ?? me), bio: bio ?? undefined };
    try {
      await saveProfile(client, { ...now, ...typed }, now);
    } catch (failure) {
      // The bio may have been saved before another field failed.
      void load();
      throw failure;
    }
    if (isHere()) return navigation.goBack();
    // The user has continued typing, so the form stays open. The next save compares it with the profile as it is now.
    await load();
  };
  const changePhoto = async () => {
    const path = await pickProfilePhoto();
    if (path !== null) await setPhoto(client, path);
  };
  return (
    <Screen top>
      <Form
        title={t('tg_profile_save')}
        ready={names.first.trim() !== ''}
        busy={saving.busy}
        error={saving.error ?? photo.error}
        onSubmit={() => void saving.run(save)}
      >
        <Field label={t('tg_profile_first')} value={names.first} onText={(first) => type({ first })} maxLength={64} />
        <Field label={t('tg_profile_last')} value={names.last} onText={(last) => type({ last })} maxLength={64} />
        <Field
          label={t('tg_profile_bio')}
          rows={3}
          maxLength={BIO_LENGTH}
          value={typed.bio ?? bio ?? ''}
          onText={(text) => type({ bio: text })}
          readOnly={bio === null}
          placeholder={bio === null && !failed ? t('tg_loading') : undefined}
        />
        {bio === null && failed && <Hint>{t('tg_profile_bio_not_loaded')}</Hint>}
        <Field
          label={t('tg_profile_username')}
          value={names.username}
          onText={(username) => type({ username })}
          autoCapitalize="none"
          autoCorrect="off"
          spellCheck={false}
        />
        <Button kind="secondary" title={t('tg_profile_photo')} busy={photo.busy} onPress={() => void photo.run(changePhoto)} />
      </Form>
    </Screen>
  );
}
