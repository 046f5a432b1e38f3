import { useEffect, useId, useState } from 'react';
import { t } from '../../i18n';
import { useLocale } from '../../i18n/use-locale';
import { Pressable, Text, View } from '../../ui/kit';
import { CODE_FONT } from '../../ui/message-text';
import { ErrorLine, Hint, Screen, useAction } from '../../ui/screen-kit';
import { focusRing, useTheme } from '../../ui/theme';
import { readLicences, type Licence, type Licences } from './licences';

/** The libraries that the app contains, with their licences. */
export function TgLicencesScreen() {
  useLocale();
  const [read, setRead] = useState<Licences | null>(null);
  const { error, run } = useAction();
  useEffect(() => void run(async () => setRead(await readLicences())), [run]);
  return (
    <Screen top>
      <Hint>{t('tg_licences_disclosure')}</Hint>
      <Hint>{t('tg_licences_intro')}</Hint>
      <ErrorLine text={error} />
      {read?.licences.map((licence) => (
        <Block key={`${licence.name} ${licence.version}`} {...licence} full={licence.texts.map((id) => read.texts[id]!)} />
      ))}
    </Screen>
  );
}

function Block({ name, version, licence, note, full }: Licence & { full: readonly string[] }) {
  const { accent, accentText, line, muted, text } = useTheme();
  const [open, setOpen] = useState(false);
  const id = useId();
  return (
    <View role="group" aria-labelledby={id} style={{ flex: 'none', gap: 2, overflowWrap: 'anywhere', fontSize: 14, color: muted }}>
      <h2 id={id} style={{ margin: 0, fontSize: 16, fontWeight: 700, color: text }}>
        {name}
      </h2>
      {version && <Text>{t('tg_licences_version', { version })}</Text>}
      <Text>{licence}</Text>
      {note && <Text style={{ fontSize: 13 }}>{note}</Text>}
      <Pressable
        aria-expanded={open}
        onPress={() => setOpen(!open)}
        style={({ focused }) => ({
          ...focusRing(focused, accent),
          alignSelf: 'flex-start',
          padding: '4px 0',
          fontWeight: 600,
          color: accentText,
        })}
      >
        {t(open ? 'tg_licences_hide' : 'tg_licences_show')}
      </Pressable>
      {open &&
        full.map((words, at) => (
          <pre
            key={at}
            style={{
              margin: '4px 0 0',
              padding: 8,
              border: `1px solid ${line}`,
              borderRadius: 6,
              font: `11px/15px ${CODE_FONT}`,
              whiteSpace: 'pre-wrap',
              userSelect: 'text',
            }}
          >
            {words}
          </pre>
        ))}
    </View>
  );
}
