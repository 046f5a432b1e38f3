import { createHmac, randomBytes, randomInt, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';

interface Member {
  user_id: string;
  user_info: { name: string };
}

interface Connection {
  id: string;
  socket: WebSocket;
  /** Joined channels. For presence channels the value is this connection's member. */
  channels: Map<string, Member | null>;
  /** Channels that this socket may join. A signature alone would stay valid after the user has left the chat. */
  allowed: Map<string, Member | null>;
  /** Sessions that have authorized a channel here. If one of them ends, the socket is closed. */
  sessions: Set<string>;
  heard: number;
  whispers: number[];
}

/** Switches for tests. */
export interface RealtimeSwitches {
  /** False: clients aren't told of the realtime server, so they poll. */
  announce: boolean;
  /** Refuses new sockets. */
  refuse: boolean;
  /** Accepts new sockets, but doesn't confirm the connection. */
  silent: boolean;
  /** Users who get no events, although the changes are stored. */
  muted: Set<number> | 'all';
}

export interface Realtime {
  readonly key: string;
  readonly switches: RealtimeSwitches;
  /** Accepts a WebSocket handshake whose origin has been checked. */
  accept(request: IncomingMessage, raw: Duplex, head: Buffer, key: string): void;
  /** Signs a channel for a socket. Null if there is no such socket. */
  authorize(socket: string, channel: string, session: string, member?: Member): { auth: string; channel_data?: string } | null;
  /** Sends an event to all devices of a user, once the current change is complete. */
  tell(user: number, event: string, data: unknown): void;
  online(user: number): boolean;
  /** The number of open sockets of all users. */
  sockets(): number;
  /** Removes a user from a chat's presence channel. */
  leave(conversation: string, user: number): void;
  endSession(session: string): void;
  /** Disconnects a user, or everybody. With a `code` the sockets are closed properly, otherwise they are cut. */
  drop(user?: number, code?: number): void;
  close(): void;
}

const SILENCE_MS = 120_000;
const WHISPERS_PER_SECOND = 10;
const userChannel = (user: number) => `private-user.${user}`;
/** An error frame. Its `data` is an object, while the server's other frames have JSON text there. */
const errorFrame = (code: number, message: string) => JSON.stringify({ event: 'pusher:error', data: { code, message } });

/** The Pusher channels protocol, version 7, as far as the site's clients use it. `left` is called when a user's last socket has closed. */
export function createRealtime(left: (user: number) => void): Realtime {
  const key = 'tessarine';
  const secret = randomBytes(32);
  const server = new WebSocketServer({ noServer: true, maxPayload: 65_536 });
  const connections = new Map<string, Connection>();
  const switches: RealtimeSwitches = { announce: true, refuse: false, silent: false, muted: new Set() };
  let outbox: { user: number; event: string; data: unknown }[] = [];

  const send = (to: Connection, frame: { event: string; channel?: string; data: unknown; user_id?: string }) =>
    to.socket.send(JSON.stringify(frame));
  const say = (to: Connection, event: string, data: unknown, channel?: string) =>
    send(to, { event, ...(channel === undefined ? {} : { channel }), data: JSON.stringify(data) });
  const error = (to: Connection, code: number, message: string) => to.socket.send(errorFrame(code, message));
  const joined = (channel: string) => [...connections.values()].filter((connection) => connection.channels.has(channel));
  const sign = (...parts: string[]) => `${key}:${createHmac('sha256', secret).update(parts.join(':')).digest('hex')}`;
  const present = (channel: string, user: string) => joined(channel).some((other) => other.channels.get(channel)?.user_id === user);

  function leave(connection: Connection, channel: string): void {
    const member = connection.channels.get(channel);
    if (!connection.channels.delete(channel) || !member || present(channel, member.user_id)) return;
    for (const other of joined(channel)) say(other, 'pusher_internal:member_removed', { user_id: member.user_id }, channel);
  }

  function subscribe(connection: Connection, data: { channel?: unknown; auth?: unknown; channel_data?: unknown }): void {
    const { channel, auth, channel_data } = data;
    if (typeof channel !== 'string' || typeof auth !== 'string') return error(connection, 4009, 'Not authorized');
    const member = connection.allowed.get(channel);
    if (member === undefined || (member && typeof channel_data !== 'string')) return error(connection, 4009, 'Not authorized');
    const expected = Buffer.from(sign(connection.id, channel, ...(member ? [String(channel_data)] : [])));
    const given = Buffer.from(auth);
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return error(connection, 4009, 'Not authorized');
    if (connection.channels.has(channel)) return;
    const isNew = member && !present(channel, member.user_id);
    connection.channels.set(channel, member);
    if (!member) return say(connection, 'pusher_internal:subscription_succeeded', {}, channel);
    const others = joined(channel);
    const hash: Record<string, Member['user_info']> = {};
    for (const other of others) {
      const their = other.channels.get(channel);
      if (their) hash[their.user_id] = their.user_info;
    }
    const ids = Object.keys(hash);
    say(connection, 'pusher_internal:subscription_succeeded', { presence: { count: ids.length, ids, hash } }, channel);
    if (isNew) for (const other of others) if (other !== connection) say(other, 'pusher_internal:member_added', member, channel);
  }

  /** Forwards a client event. The frame names the authorized member, because the sender in the payload is only a claim. */
  function whisper(connection: Connection, event: string, channel: unknown, data: unknown): void {
    const member = typeof channel === 'string' ? connection.channels.get(channel) : null;
    if (event !== 'client-typing' || typeof channel !== 'string' || !member) return error(connection, 4301, 'Not allowed here');
    const now = Date.now();
    connection.whispers = connection.whispers.filter((at) => at > now - 1000);
    if (connection.whispers.length >= WHISPERS_PER_SECOND) return error(connection, 4301, 'Too many client events');
    connection.whispers.push(now);
    for (const other of joined(channel)) if (other !== connection) send(other, { event, channel, data, user_id: member.user_id });
  }

  function hear(connection: Connection, text: string): void {
    const frame = Object(JSON.parse(text)) as { event?: unknown; channel?: unknown; data?: unknown };
    const data = Object(frame.data) as Record<string, unknown>;
    if (frame.event === 'pusher:ping') say(connection, 'pusher:pong', {});
    else if (frame.event === 'pusher:subscribe') subscribe(connection, data);
    else if (frame.event === 'pusher:unsubscribe' && typeof data['channel'] === 'string') leave(connection, data['channel']);
    else if (typeof frame.event === 'string' && frame.event.startsWith('client-'))
      whisper(connection, frame.event, frame.channel, frame.data);
  }

  const online = (user: number) => joined(userChannel(user)).length > 0;

  function open(socket: WebSocket): void {
    const id = `${randomInt(1e9)}.${randomInt(1e9)}`;
    const connection: Connection = {
      id,
      socket,
      channels: new Map(),
      allowed: new Map(),
      sessions: new Set(),
      heard: Date.now(),
      whispers: [],
    };
    connections.set(id, connection);
    socket.on('message', (data) => {
      // A socket that is closing may still send.
      if (socket.readyState !== socket.OPEN) return;
      connection.heard = Date.now();
      try {
        hear(connection, String(data));
      } catch {
        // The text isn't JSON, or is nested too deeply to be forwarded.
        error(connection, 4200, 'Not understood');
      }
    });
    socket.on('error', () => socket.terminate());
    socket.on('close', () => {
      connections.delete(id);
      for (const channel of connection.channels.keys()) {
        leave(connection, channel);
        const user = Number(/^private-user\.(\d+)$/.exec(channel)?.[1]);
        if (user && !online(user)) left(user);
      }
    });
    if (!switches.silent) say(connection, 'pusher:connection_established', { socket_id: id, activity_timeout: 30 });
  }

  const silence = setInterval(() => {
    for (const { heard, socket } of connections.values()) if (heard < Date.now() - SILENCE_MS) socket.close(4201, 'Silent');
  }, 10_000).unref();

  function deliver(): void {
    const due = outbox;
    outbox = [];
    for (const { user, event, data } of due) {
      if (switches.muted === 'all' || switches.muted.has(user)) continue;
      for (const connection of joined(userChannel(user))) say(connection, event, data, userChannel(user));
    }
  }

  return {
    key,
    switches,
    accept(request, raw, head, asked) {
      if (switches.refuse) {
        raw.end('HTTP/1.1 503 Service Unavailable\r\nConnection: close\r\n\r\n');
        return;
      }
      server.handleUpgrade(request, raw, head, (socket) => {
        if (asked === key) return open(socket);
        socket.send(errorFrame(4001, 'Unknown application'));
        socket.close(4001);
      });
    },
    authorize(socket, channel, session, member) {
      const connection = connections.get(socket);
      if (!connection) return null;
      connection.sessions.add(session);
      connection.allowed.set(channel, member ?? null);
      if (!member) return { auth: sign(socket, channel) };
      const channel_data = JSON.stringify(member);
      return { auth: sign(socket, channel, channel_data), channel_data };
    },
    tell(user, event, data) {
      // Send the event only after the handler has finished its change, because clients request the data at once.
      if (outbox.length === 0) queueMicrotask(deliver);
      outbox.push({ user, event, data });
    },
    online,
    sockets: () => connections.size,
    leave(conversation, user) {
      const channel = `presence-conversation.${conversation}`;
      for (const connection of connections.values()) {
        if (connection.allowed.get(channel)?.user_id !== String(user)) continue;
        connection.allowed.delete(channel);
        leave(connection, channel);
      }
    },
    endSession(session) {
      for (const { sessions, socket } of connections.values()) if (sessions.has(session)) socket.close(4200, 'Session ended');
    },
    drop(user, code) {
      for (const { channels, socket } of connections.values()) {
        if (user !== undefined && !channels.has(userChannel(user))) continue;
        if (code === undefined) socket.terminate();
        else socket.close(code);
      }
    },
    close() {
      clearInterval(silence);
      for (const { socket } of connections.values()) socket.terminate();
      server.close();
    },
  };
}
