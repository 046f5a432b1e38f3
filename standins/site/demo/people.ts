/*
 * Keeps the demo's people as a fixed read-only table and derives their credentials from the login
 * alone. The `person` helper builds each record from positional arguments when the module loads,
 * and `byLogin` searches the finished list. The password and the second-factor key are computed on
 * demand and never stored, so they come out the same on every run. Neither of them checks that the
 * login belongs to anyone in the table.
 */
import { createHash } from 'node:crypto';
import type { Look } from './portraits';

export interface Person {
  id: number;
  login: string;
  name: string;
  /** First names: in English, and in Ukrainian as a form of address. */
  short: string;
  /**
   * `person` takes this from the third string of the name tuple, after `name` and `short`. All
   * three are plain strings, so the type checker can't notice a swapped order.
   */
  called: string;
  woman: boolean;
  /** The language they write. */
  speaks: 'en' | 'uk';
  role: string;
  look: Look;
}

const person = (
  id: number,
  login: string,
  [name, short, called]: readonly [string, string, string],
  kind: 'woman' | 'man',
  speaks: Person['speaks'],
  role: string,
  look: Look,
): Person => ({ id, login, name, short, called, woman: kind === 'woman', speaks, role, look });

/** The people of the demo organisation: a studio in Kyiv and Leeds that restores old buildings. */
export const PEOPLE: readonly Person[] = [
  person(1, 'marcus', ['Marcus Reed', 'Marcus', 'Маркусе'], 'man', 'en', 'Engineering', {
    background: '#e8c07d',
    skin: '#e9b48f',
    hair: '#3a2a20',
    style: 'side',
    clothes: '#2c4a6b',
    beard: true,
  }),
  person(2, 'olena', ['Олена Ткаченко', 'Olena', 'Олено'], 'woman', 'uk', 'Director', {
    background: '#7fb3d5',
    skin: '#f2c9a8',
    hair: '#6b3f24',
    style: 'long',
    clothes: '#c0392b',
  }),
  person(3, 'sofia', ['Софія Гнатюк', 'Sofia', 'Софіє'], 'woman', 'uk', 'Design', {
    background: '#9ad0b5',
    skin: '#f6d3b8',
    hair: '#d9a441',
    style: 'bob',
    clothes: '#5d4a8a',
    glasses: true,
  }),
  person(4, 'daniel', ['Daniel Okafor', 'Daniel', 'Деніеле'], 'man', 'en', 'Site management', {
    background: '#d98880',
    skin: '#7a4e34',
    hair: '#1f1716',
    style: 'short',
    clothes: '#e5b93c',
  }),
  person(5, 'andrii', ['Андрій Мельник', 'Andrii', 'Андрію'], 'man', 'uk', 'Engineering', {
    background: '#a9b7c6',
    skin: '#efc3a0',
    hair: '#7a5a3a',
    style: 'short',
    clothes: '#3f6f5a',
    glasses: true,
  }),
  person(6, 'grace', ['Grace Lindqvist', 'Grace', 'Ґрейс'], 'woman', 'en', 'Finance', {
    background: '#c3a6d8',
    skin: '#f4cdb0',
    hair: '#b5532a',
    style: 'bun',
    clothes: '#22303c',
  }),
  person(7, 'taras', ['Тарас Бондар', 'Taras', 'Тарасе'], 'man', 'uk', 'IT', {
    background: '#8fc1c9',
    skin: '#dba27c',
    hair: '#241c1a',
    style: 'none',
    clothes: '#8e5b3a',
    beard: true,
  }),
  person(8, 'priya', ['Priya Nair', 'Priya', 'Прійо'], 'woman', 'en', 'Research', {
    background: '#f0b48a',
    skin: '#a9714b',
    hair: '#1d1614',
    style: 'long',
    clothes: '#2e7d74',
  }),
  person(9, 'iryna', ['Ірина Савчук', 'Iryna', 'Ірино'], 'woman', 'uk', 'Office', {
    background: '#f3d27a',
    skin: '#f5cdb1',
    hair: '#4a2f27',
    style: 'bob',
    clothes: '#d2691e',
  }),
  person(10, 'tom', ['Tom Whitfield', 'Tom', 'Томе'], 'man', 'en', 'Workshop', {
    background: '#b7c98b',
    skin: '#f0bf9d',
    hair: '#b8b2a7',
    style: 'short',
    clothes: '#7a3e2b',
    beard: true,
  }),
  person(11, 'maksym', ['Максим Кравець', 'Maksym', 'Максиме'], 'man', 'uk', 'Surveying', {
    background: '#9fb8e0',
    skin: '#e8b791',
    hair: '#2a2120',
    style: 'side',
    clothes: '#465a3a',
  }),
  person(12, 'helen', ['Helen Moore', 'Helen', 'Гелен'], 'woman', 'en', 'Press', {
    background: '#e3a6b5',
    skin: '#7f5237',
    hair: '#1c1514',
    style: 'curly',
    clothes: '#f2efe6',
  }),
];

/**
 * Takes the first exact, case-sensitive match. A miss throws, so callers get a `Person` and need
 * no check for undefined.
 */
export const byLogin = (login: string): Person => {
  const found = PEOPLE.find((one) => one.login === login);
  if (!found) throw new Error(`Nobody is called ${login}.`);
  return found;
};

// The demo's passwords and second factors are no secrets: the start command prints them.

export const passwordOf = (login: string): string => `${login}-tessarine-demo`;

/**
 * One character for each value of five bits: index 0 gives A, index 31 gives 7.
 */
const BASE32 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567';
/**
 * SHA-256 yields 32 bytes and each becomes one letter, so the result has 32 characters. The mask
 * drops the upper three bits to stay inside the alphabet: byte 227 gives 227 & 31 = 3, the letter
 * D. `Array.from` is needed because mapping the Buffer itself would turn the letters back into
 * numbers.
 */
export const secretOf = (login: string): string =>
  Array.from(createHash('sha256').update(login).digest(), (byte) => BASE32.charAt(byte & 31)).join('');
