import { expect, test } from 'vitest';
import { durationLabel, inlinePlayable, recorderPermission, roundFileName, voiceFileName, type PermissionAnswer } from './recording-rules';

test('duration labels and file names', () => {
  expect([65.4, -3, 3725, 59.5, 0.4].map(durationLabel)).toEqual(['1:05', '0:00', '62:05', '1:00', '0:00']);
  const date = new Date('2024-05-01T12:34:56.789Z');
  expect([voiceFileName(date), roundFileName(date)]).toEqual(['voice-2024-05-01-12-34-56.m4a', 'round-2024-05-01-12-34-56.mp4']);
});

test.each([
  ['audio/ogg', 'web', true],
  ['audio/ogg', 'ios', false],
  ['AUDIO/MP4; codecs=opus', 'ios', true],
  ['video/mp4v', 'ios', false],
])('%s plays on %s: %s', (type, platform, plays) => expect(inlinePlayable(type, platform)).toBe(plays));

const granted: PermissionAnswer = { granted: true, status: 'granted', canAskAgain: false };
const unasked: PermissionAnswer = { granted: false, status: 'undetermined', canAskAgain: true };
const refused: PermissionAnswer = { granted: false, status: 'denied', canAskAgain: true };
const forGood = { ...refused, canAskAgain: false };

test.each([
  [granted, null, 'waiting'],
  [forGood, unasked, 'waiting'],
  [granted, granted, 'ready'],
  [refused, forGood, 'settings'],
  [granted, refused, 'ask'],
])('permissions of camera and microphone, case %#', (camera, microphone, verdict) =>
  expect(recorderPermission(camera, microphone)).toBe(verdict),
);
