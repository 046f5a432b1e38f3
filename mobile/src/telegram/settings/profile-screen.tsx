import { useState } from 'react';
import { pickProfilePhoto } from '../../desktop/files-picker';
import { t } from '../../i18n';
import { checkUsername, saveProfile, setPhoto, usernameProblem, type ProfileValues, type td, type TdClient } from '../../tg-core';
import { Button, Field, Form, Hint, Screen, useAction } from '../../ui/screen-kit';
import { watchUser } from '../../ui/user-here';
import { accountPage, type AccountPageProps } from '../account-page';
import { useSection } from './section';

const BIO_LENGTH = 70;

/** What others see of the user in Telegram. */
export const TgProfileEditScreen = accountPage((props) => props.account.me && <Profile {...props} me={props.account.me} />);

const namesOf = ({ first_name, last_name, usernames }: td.user): Omit<ProfileValues, 'bio'> => ({
  first: first_name,
  last: last_name,
  username: usernames?.editable_username ?? '',
});

const readBio = async (client: TdClient, me: number): Promise<string> =>
  (await client.invoke({ '@type': 'getUserFullInfo', user_id: me })).bio?.text ?? '';

function Profile({ navigation, account, me }: AccountPageProps & { me: td.user }) {
  const { client } = account;
  const [names, setNames] = useState(() => namesOf(me));
  const [typedBio, setTypedBio] = useState<string>();
  const { value: bio, failed, load } = useSection(() => readBio(client, me.id));
  const saving = useAction();
  const photo = useAction();
  const type = (part: Partial<typeof names>) => setNames((old) => ({ ...old, ...part }));

  /** Why Telegram wouldn't take the new username. */
  const refusal = async (old: string) => {
    if (names.username === old || names.username === '') return null;
    const { id } = await client.invoke({ '@type': 'createPrivateChat', user_id: me.id, force: false });
    const check = await checkUsername(client, id, names.username);
    return check === 'ok' ? null : (`tg_profile_username_${check}` as const);
  };
  const save = async () => {
    const isHere = watchUser();
    const old = namesOf(account.me ?? me);
    const refused = usernameProblem(names.username) ? 'tg_profile_username_format' : await refusal(old.username);
    if (refused) return saving.setError(() => t(refused));
    try {
      await saveProfile(client, { ...names, bio: typedBio ?? bio ?? undefined }, { ...old, bio: bio ?? undefined });
    } catch (failure) {
      // The bio may have been written before the rest failed.
      void load();
      throw failure;
    }
    if (isHere()) return navigation.goBack();
    // Whoever wrote on meanwhile wants that saved too, compared with what stands there by now.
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
          value={typedBio ?? bio ?? ''}
          onText={setTypedBio}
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
