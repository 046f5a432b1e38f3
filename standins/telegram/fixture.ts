/*
 * Runs one client for a test: sends its requests and gathers its updates, so the test can ask for
 * something and then check or await what followed. Answers and updates go through the same
 * renaming, and the lookups read one list that only grows. signIn begins with open, so a test
 * needs only one of the two.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect } from 'vitest';
import type { TdBareClient, TdBinding } from '../../desktop/src/tdlib/binding';
import type * as td from '../../mobile/src/tg-core/td';
import { simulated } from './binding';
import type { Ask, Name } from './requests';

type Update<K extends td.AnyUpdate['@type']> = Extract<td.AnyUpdate, { '@type': K }>;

/** Renames "_" to "@type", as the worker does for the page. */
const named = (value: object): object => JSON.parse(JSON.stringify(value).replaceAll('"_":', '"@type":')) as object;

/** A client with its own data folder. It uses the simulation, unless it gets another binding. */
export class TestClient {
  /**
   * In order of arrival and never cleared, so a lookup can also find an update from long before.
   */
  readonly updates: td.AnyUpdate[] = [];
  private readonly client: TdBareClient;

  constructor(
    readonly home = mkdtempSync(path.join(tmpdir(), 'tessarine-telegram-')),
    library: TdBinding = simulated,
  ) {
    this.client = library.createBareClient();
    this.client.on('update', (update) => this.updates.push(named(update) as td.AnyUpdate));
  }

  async ask<K extends Name>(type: K, members: Omit<Ask<K>, '@type'> = {} as Omit<Ask<K>, '@type'>): Promise<td.Results[K]> {
    return named(await this.client.invoke({ '@type': type, ...members })) as td.Results[K];
  }
  of<K extends td.AnyUpdate['@type']>(type: K): Update<K>[] {
    return this.updates.filter((update) => update['@type'] === type) as Update<K>[];
  }
  /** Waits for an update that matches. It may have come before this call. */
  async next<K extends td.AnyUpdate['@type']>(type: K, fits: (update: Update<K>) => boolean = () => true): Promise<Update<K>> {
    // Polls the whole list, so an update that never comes fails the test when the poll times out.
    await expect.poll(() => this.of(type).some(fits)).toBe(true);
    return this.of(type).find(fits)!;
  }
  get states(): string[] {
    return this.of('updateAuthorizationState').map(({ authorization_state: state }) => state['@type'].replace('authorizationState', ''));
  }

  async open(): Promise<void> {
    await this.ask('setTdlibParameters', {
      database_directory: path.join(this.home, 'db'),
      files_directory: path.join(this.home, 'files'),
      database_encryption_key: 'a2V5',
      use_message_database: true,
      api_id: 1,
      api_hash: 'a'.repeat(32),
      system_language_code: 'en',
      device_model: 'PC',
      application_version: '1',
    });
  }
  /**
   * Enters code 11111 without a password, or 22222 and then the password, and returns once a ready
   * connection has been reported.
   */
  async signIn(password?: string): Promise<this> {
    await this.open();
    await this.ask('setAuthenticationPhoneNumber', { phone_number: '+447700900100' });
    await this.ask('checkAuthenticationCode', { code: password === undefined ? '11111' : '22222' });
    if (password !== undefined) await this.ask('checkAuthenticationPassword', { password });
    await this.next('updateConnectionState', ({ state }) => state['@type'] === 'connectionStateReady');
    return this;
  }
  close(): Promise<void> {
    return this.client.close();
  }
  /**
   * Closes first, so the folder isn't removed under an open client. A `home` that was passed in is
   * deleted too.
   */
  async [Symbol.asyncDispose](): Promise<void> {
    await this.close();
    rmSync(this.home, { recursive: true, force: true });
  }
}
