/*
 * Turns what a client asks to send into message content, with one case for each supported kind of
 * input. Texts and captions pass through one helper that fills in missing parts. Files are first
 * resolved with `inputFile`, and names and MIME types are then derived from the place stored in
 * the world. Content that breaks a limit, names an unknown sticker or has an unsupported type is
 * refused by throwing.
 */
import type * as td from '../../mobile/src/tg-core/td';
import type { Client } from './client';
import { pollOf, unsentPoll } from './contents';
import { inputFile } from './files';
import { withFound } from './markdown';
import { make } from './records';
import { Refusal } from './refusal';
import { text } from './world';

/**
 * A missing text becomes an empty one. `entities` is set last, since a null in the given text
 * would otherwise replace the default list.
 */
const said = (given: td.formattedText | null | undefined): td.formattedText =>
  given ? withFound({ ...text(''), ...given, entities: given.entities ?? [] }) : text('');

/**
 * The keys are extensions in lower case without the dot, as `mimeOf` looks them up.
 */
const MIME: Readonly<Record<string, string>> = {
  csv: 'text/csv',
  gif: 'image/gif',
  jpg: 'image/jpeg',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  ogg: 'audio/ogg',
  pdf: 'application/pdf',
  png: 'image/png',
  txt: 'text/plain',
  zip: 'application/zip',
};
/**
 * Splits at both kinds of slash, so "photos/a.jpg" and "photos\a.jpg" both give "a.jpg". The file
 * has to be in the world already, so call this only after `inputFile`.
 */
const nameOf = (client: Client, { id }: td.file) => client.world.files.get(id)!.place.split(/[\\/]/).at(-1)!;
/**
 * "Report.PDF" is looked up as "pdf". A name without a dot counts as its own extension and
 * normally gets the general type.
 */
const mimeOf = (name: string) => MIME[name.split('.').at(-1)!.toLowerCase()] ?? 'application/octet-stream';

/** A single emoji without words becomes an animated one. */
const LONE_EMOJI = /^\p{Extended_Pictographic}\uFE0F?$/u;

/** Converts the content of an outgoing message to the content that its recipients get. */
export function contentOf(client: Client, input: td.InputMessageContent | null | undefined): td.MessageContent {
  const { world } = client;
  switch (input?.['@type']) {
    case 'inputMessageText': {
      const words = said(input.text);
      // Trimming is only for this test, the text itself keeps its outer spaces. The limit below
      // counts UTF-16 units after `withFound`: 4096 pass, 4097 don't, and many emoji count as two.
      if (!words.text.trim()) throw new Refusal(400, 'Message must be non-empty');
      if (words.text.length > 4096) throw new Refusal(400, 'MESSAGE_TOO_LONG');
      // Only the first sticker set is searched, for exactly the same characters. An emoji that it
      // lacks is sent as ordinary text.
      const sticker = LONE_EMOJI.test(words.text) && world.stickerSets[0]?.record.stickers.find(({ emoji }) => emoji === words.text);
      if (sticker) {
        const animated_emoji = make('animatedEmoji', { sticker, sticker_width: 512, sticker_height: 512 });
        return make('messageAnimatedEmoji', { emoji: words.text, animated_emoji });
      }
      return make('messageText', { text: words });
    }
    case 'inputMessagePhoto': {
      const { width = 0, height = 0, photo } = input.photo ?? {};
      const type = photo?.['@type'] === 'inputFileLocal' ? 'i' : 'x';
      // `||` also replaces a width or height of 0, which `??` would keep.
      const size = make('photoSize', { type, width: width || 720, height: height || 480, photo: inputFile(client, photo, 'photos') });
      return make('messagePhoto', {
        photo: make('photo', { sizes: [size] }),
        caption: said(input.caption),
        has_spoiler: input.has_spoiler ?? false,
        is_secret: Boolean(input.self_destruct_type),
      });
    }
    case 'inputMessageVideo': {
      // Unlike for photos, a missing width or height stays 0 here.
      const { width = 0, height = 0, duration = 0, video } = input.video ?? {};
      const file = inputFile(client, video, 'videos');
      return make('messageVideo', {
        video: make('video', {
          width,
          height,
          duration,
          file_name: nameOf(client, file),
          mime_type: 'video/mp4',
          supports_streaming: true,
          video: file,
        }),
        caption: said(input.caption),
        has_spoiler: input.has_spoiler ?? false,
        is_secret: Boolean(input.self_destruct_type),
      });
    }
    case 'inputMessageAnimation': {
      const { width = 0, height = 0, duration = 0, animation } = input.animation ?? {};
      const file = inputFile(client, animation, 'animations');
      // The MIME type is fixed, so even a file named "a.gif" is announced as video/mp4.
      const record = make('animation', {
        width,
        height,
        duration,
        file_name: nameOf(client, file),
        mime_type: 'video/mp4',
        animation: file,
      });
      return make('messageAnimation', { animation: record, caption: said(input.caption) });
    }
    case 'inputMessageDocument': {
      const file = inputFile(client, input.document?.document, 'documents');
      // The name is needed twice, for display and to derive the MIME type from its extension.
      const file_name = nameOf(client, file);
      return make('messageDocument', {
        document: make('document', { file_name, mime_type: mimeOf(file_name), document: file }),
        caption: said(input.caption),
      });
    }
    case 'inputMessageAudio': {
      const { duration = 0, title = '', performer = '', audio } = input.audio ?? {};
      const file = inputFile(client, audio, 'music');
      const file_name = nameOf(client, file);
      const record = make('audio', { duration, title, performer, file_name, mime_type: mimeOf(file_name), audio: file });
      return make('messageAudio', { audio: record, caption: said(input.caption) });
    }
    case 'inputMessageVoiceNote': {
      const { duration = 0, waveform = '', voice_note } = input.voice_note ?? {};
      const voice = inputFile(client, voice_note, 'voice');
      return make('messageVoiceNote', {
        voice_note: make('voiceNote', { duration, waveform, mime_type: 'audio/ogg', voice }),
        caption: said(input.caption),
      });
    }
    case 'inputMessageVideoNote': {
      const { duration = 0, length = 0, video_note } = input.video_note ?? {};
      return make('messageVideoNote', {
        video_note: make('videoNote', { duration, length, video: inputFile(client, video_note, 'video_notes') }),
      });
    }
    case 'inputMessageSticker': {
      const file = inputFile(client, input.sticker?.sticker, 'stickers');
      // The message needs the full sticker record, which the file alone can't supply. It is looked
      // up by file id among the sets, the recent stickers and the favorites.
      const known = [...world.stickerSets.flatMap(({ record }) => record.stickers), ...world.recentStickers, ...world.favoriteStickers];
      const sticker = known.find((one) => one.sticker.id === file.id);
      if (!sticker) throw new Refusal(400, 'STICKER_INVALID');
      return make('messageSticker', { sticker });
    }
    case 'inputMessageLocation':
      // The spread makes a new record, so the message doesn't share the top level of the request's
      // object. The venue and the contact below are handled alike.
      return make('messageLocation', { location: make('location', { ...input.location }) });
    case 'inputMessageVenue':
      return make('messageVenue', { venue: make('venue', { ...input.venue }) });
    case 'inputMessageContact':
      return make('messageContact', { contact: make('contact', { ...input.contact }) });
    case 'inputMessageDice':
      // An empty emoji also becomes the die. The random number is below 1, so the product is
      // rounded down to 0 to 5 and the value is 1 to 6, whatever the emoji.
      return make('messageDice', { emoji: input.emoji || '🎲', value: 1 + Math.floor(Math.random() * 6) });
    case 'inputMessagePoll': {
      const { question, options = [], type, is_anonymous = false, allows_multiple_answers = false } = input;
      // A question of exactly 255 passes, and a missing one counts as 0.
      if ((question?.text?.length ?? 0) > 255) throw new Refusal(400, 'Poll question length must not exceed 255');
      if (options.length < 1) throw new Refusal(400, 'Poll must have at least 1 option');
      // Holds either false or the quiz type itself, which gives the code below typed access to its
      // answers and explanation.
      const quiz = type?.['@type'] === 'inputPollTypeQuiz' && type;
      // `pollOf` gets one empty string per option, just to create the right number of options. The
      // formatted question is passed in the last argument, and the option texts follow in the
      // loop.
      const poll = pollOf(
        world,
        '',
        options.map(() => ''),
        [],
        {
          question: said(question),
          is_anonymous,
          allows_multiple_answers,
          allows_revoting: input.allows_revoting ?? false,
          type: quiz
            ? make('pollTypeQuiz', { correct_option_ids: quiz.correct_option_ids ?? [], explanation: said(quiz.explanation) })
            : make('pollTypeRegular'),
        },
      );
      // Goes by position, so the poll's options have to be in the order of the request and no more
      // numerous.
      for (const [at, option] of poll.options.entries()) option.text = said(options[at]!.text);
      return make('messagePoll', { poll: unsentPoll(poll), description: said(input.description) });
    }
    case 'inputMessageChecklist': {
      const { title, tasks = [], others_can_add_tasks = false, others_can_mark_tasks_as_done = false } = input.checklist ?? {};
      // Tasks without an id, or with id 0, are numbered by position from 1: the ids 0, 0, 7 become
      // 1, 2, 7.
      return make('messageChecklist', {
        list: make('checklist', {
          title: said(title),
          tasks: tasks.map((task, at) => make('checklistTask', { id: task.id || at + 1, text: said(task.text) })),
          others_can_add_tasks,
          others_can_mark_tasks_as_done,
          can_add_tasks: true,
          can_mark_tasks_as_done: true,
        }),
      });
    }
    default:
      // Throwing makes an unsupported type show up by name instead of passing as some other
      // message.
      throw new Refusal(400, `Not simulated: ${input?.['@type'] ?? 'a message without content'}`);
  }
}
