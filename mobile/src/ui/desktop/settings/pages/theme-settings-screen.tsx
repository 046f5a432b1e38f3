import { t, type TextKey } from '../../../../i18n';
import { useLocale } from '../../../../i18n/use-locale';
import { arrowKeys } from '../../../arrow-keys';
import { SettingsRow } from '../../../info-rows';
import { View } from '../../../kit';
import { setThemeChoice, useThemeChoice, type ThemeChoice } from '../../../theme';
import { Page } from './page';

const CHOICES: readonly [ThemeChoice, TextKey][] = [
  ['system', 'theme_system'],
  ['light', 'theme_light'],
  ['dark', 'theme_dark'],
];

export function ThemeSettingsScreen() {
  useLocale();
  const chosen = useThemeChoice();
  return (
    <Page>
      <View role="radiogroup" aria-label={t('theme_title')} onKeyDown={arrowKeys('radio', true)}>
        {CHOICES.map(([choice, title]) => (
          <SettingsRow key={choice} title={t(title)} checked={choice === chosen} trailing={false} onPress={() => setThemeChoice(choice)} />
        ))}
      </View>
    </Page>
  );
}
