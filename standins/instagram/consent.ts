// The consent page, where a person lets the organisation's site use an Instagram account. The system's browser opens it on 127.0.0.1.
import { newSecret } from '../site/sessions';
import type { InstagramContract } from '../site/site';
import { newToken } from './graph';
import { malformed } from './refusal';
import type { World } from './world';

const CODE_LIFE = 3600;

const escape = (text: string) => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

const page = (title: string, body: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { font: 16px system-ui, sans-serif; max-width: 26rem; margin: 10vh auto; padding: 0 1rem; color: #1c1c1e }
  button { font: inherit; width: 100%; padding: .8rem; margin: .3rem 0; border: 1px solid #c7c7cc; border-radius: .6rem; background: #fff; cursor: pointer }
</style>
<h1>${title}</h1>
${body}
</html>`;

/** Returns a page with a button for each account, and one to deny access. */
export function consentPage({ state }: World, query: URLSearchParams, { client_id, return_to }: InstagramContract): string {
  const wanted = { client_id, response_type: 'code', redirect_uri: return_to };
  for (const [name, value] of Object.entries(wanted)) if (query.get(name) !== value) throw malformed(name);
  if (!query.get('state')) throw malformed('state');
  const hidden = `<input type="hidden" name="state" value="${escape(query.get('state')!)}">`;
  const accounts = [...state.accounts.values()].map(
    ({ id, username }) => `<button name="account" value="${id}">Continue as ${escape(username)}</button>`,
  );
  return page(
    'Instagram (stand-in)',
    `<p>Tessarine wants to read and send messages, manage comments and publish. Which account?</p>
<form method="post" action="/oauth/consent">${hidden}
${accounts.join('\n')}
<button name="account" value="">Deny</button>
</form>`,
  );
}

/** Returns the URL to which the browser is redirected after a button was pressed. */
export function redirectAfterConsent({ state, now }: World, form: URLSearchParams, { return_to }: InstagramContract): string {
  const back = new URL(return_to);
  back.searchParams.set('state', form.get('state') ?? '');
  const account = form.get('account') ?? '';
  if (!state.accounts.has(account)) back.searchParams.set('error', 'access_denied');
  else {
    const code = newSecret();
    state.codes.set(code, { account, made_at: now() });
    back.searchParams.set('code', code);
  }
  return back.href;
}

/** Exchanges the site's code for a token. A code works once, and only together with the client secret. */
export function exchangeCode(world: World, form: URLSearchParams, { client_id, secret }: InstagramContract): object {
  const code = form.get('code') ?? '';
  const found = world.state.codes.get(code);
  world.state.codes.delete(code);
  const knows = form.get('client_id') === client_id && form.get('client_secret') === secret;
  if (!knows || !found || found.made_at + CODE_LIFE < world.now()) throw malformed('code');
  return newToken(world, found.account);
}
