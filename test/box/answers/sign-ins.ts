/**
 * Signing in to providers and seats. A code or key with "wrong" in it is refused, and a code with "other" in it belongs
 * to another organisation. A device code is entered by `enterDeviceCodes`, or by itself after a while when the box has a pace.
 */
import type { ProviderAuthReply, ProviderAuthRequest, SeatConnect } from '../../../src/shared/accounts.ts';
import type { ProviderView, Seat } from '../../../src/shared/box-services.ts';
import type { Subscription } from '../access-state.ts';
import type { BoxCore, Family } from '../core.ts';
import type { Launcher, Terminals } from './terminals.ts';

/**
 * The login screen prints this in two pieces, cut after 60 characters, so it has to stay longer
 * than that for the second piece to hold any of it.
 */
export const SIGN_IN_LINK =
  'https://claude.com/cai/oauth/authorize?code=true&client_id=9d1c250a-e61b&state=Zm9v';
const DEVICE_PAGE = { url: 'https://auth.example.com/device', instructions: 'Enter code: K7QD-92XM' };
/**
 * This wait and the installer's are both multiplied by the box's pace before use.
 */
const DEVICE_PATIENCE_MS = 15_000;
const INSTALL_MS = 6000;

/**
 * One sign-in under way. `connect` is what the client was given, and `outcome` is changed from
 * outside while the client polls. A login without a `provider` was started for a subscription and
 * not for a seat; cancelling by session key relies on that difference.
 */
interface Login {
  connect: SeatConnect;
  outcome: 'pending' | 'ok' | 'other-org' | 'expired';
  /** Of a seat's login: the provider, and the account that it joins or the seat that it renews. */
  provider?: string;
  accountId?: string;
  seatId?: string;
}

/**
 * A sign-in starts in `open`, which files it under an id. Its outcome is then set by the terminal
 * login, by `enterDeviceCodes` or by a timer, and the client learns of it by polling a status
 * call. That poll usually also closes the sign-in and applies the result: a seat is added or
 * renewed, or a subscription waits for the restart.
 */
export class SignIns {
  /** What is open, by the id that the client knows it by: a provider's, a seat's or a flow's. */
  readonly pending = new Map<string, Login>();
  /** The installer ends without having installed anything. */
  installerFails = false;
  private readonly core: BoxCore;

  constructor(core: BoxCore, terminals: Terminals) {
    this.core = core;
    // Fields are initialised before the constructor's body runs, so both launchers exist here
    // although they stand at the end of the class.
    terminals.launchers.set('claude-auth-login', this.login);
    terminals.launchers.set('claude-cli-install', this.installer);
  }

  /** The user has been to the provider's page, or has let the code run out. */
  enterDeviceCodes(outcome: Login['outcome'] = 'ok') {
    // Terminal logins are passed over, since their outcome depends on what is typed.
    for (const login of this.pending.values())
      if (login.connect.shape === 'oauth-auto') login.outcome = outcome;
  }

  family(): Family {
    const { state } = this.core;
    // Answers ok whether or not there was anything to drop, so cancelling twice does no harm.
    const drop = (id: string) => {
      this.pending.delete(id);
      return { ok: true } as const;
    };
    return {
      calls: {
        'opencode:provider-auth': request => ({ action: request.action, ...this.providerAuth(request) }),
        'opencode:claude-cli-status': () => {
          const installed = state.access.claudeCliInstalled;
          return { installed, path: installed ? '/home/dev/.local/bin/claude' : null };
        },
        'opencode:restart': () => this.restart(),
        'claude:login-cancel': sessionKey => {
          // A seat's login can have this session key too, but is left alone: seats have cancel
          // calls of their own. Deleting from a map while walking through it is allowed.
          for (const [id, { connect, provider }] of this.pending) {
            if (connect.sessionKey === sessionKey && !provider) drop(id);
          }
        },

        'accounts:add-seat': ({ provider, accountId }) => {
          // The id is given out before the seat exists. It names the open login now, and the seat
          // itself once the sign-in succeeds.
          const seatId = this.core.id('seat');
          return { seatId, connect: this.open(seatId, this.shapeOf(provider), { provider, accountId }) };
        },
        'accounts:seat-status': ({ seatId }) => {
          const login = this.pending.get(seatId);
          if (login?.outcome === 'pending') return { state: 'pending' };
          // The one finished outcome that leaves the login open, because the client may still
          // confirm that the seat should go under the other organisation. It arises only when the
          // seat was to join a given account.
          if (login?.outcome === 'other-org' && login.accountId)
            return { state: 'error', error: 'different-org', orgName: 'Northwind' };
          // Adding the seat also closes the login, so the client should stop asking after this
          // answer: another poll would find nothing and report an expired sign-in.
          if (login && login.outcome !== 'expired') return { state: 'ok', seat: this.addSeat(seatId, login) };
          drop(seatId);
          return { state: 'error', error: 'expired', message: 'The sign-in has expired.' };
        },
        'accounts:add-seat-confirm': ({ seatId }) => {
          const login = this.pending.get(seatId);
          if (!login) return { error: 'unknown-seat', message: 'The sign-in has expired.' };
          // Without the account id `addSeat` joins nothing and makes a new account, while the
          // outcome that is carried along still gives it the other organisation's name.
          this.addSeat(seatId, { ...login, accountId: undefined });
          return this.viewOf(login.provider)!;
        },
        'accounts:cancel-seat': ({ seatId }) => drop(seatId),

        'accounts:resign-seat': ({ provider, seatId }) => {
          // Refused before a flow is opened, so there is nothing to clean up.
          if (this.seatOf({ provider, seatId })?.live) return { error: 'live-seat' };
          // A renewal goes by an id of its own, as the seat's id already belongs to a seat.
          const flowId = this.core.id('flow');
          return { flowId, connect: this.open(flowId, this.shapeOf(provider), { provider, seatId }) };
        },
        'accounts:resign-status': ({ flowId }) => {
          const login = this.pending.get(flowId);
          if (login?.outcome === 'pending') return { state: 'pending' };
          // Any finished flow is closed here, whether it succeeded or not, and so can be answered
          // only once.
          drop(flowId);
          // Only a plain `ok` renews the seat. A login to another organisation, an expired one and
          // an unknown flow all end in the error below.
          const seat = login?.outcome === 'ok' && this.seatOf(login);
          if (!seat) return { state: 'error', message: "That sign-in isn't this seat's account." };
          seat.status = 'ok';
          this.tell();
          return { state: 'ok', seat };
        },
        'accounts:resign-cancel': ({ flowId }) => drop(flowId),
      },
    };
  }

  private providerAuth(request: ProviderAuthRequest): Omit<ProviderAuthReply, 'action'> {
    const { state } = this.core;
    const { subscriptions } = state.access;
    // This action and the next are answered before the lookup by id: one concerns all
    // subscriptions, the other knows its login only by the session key.
    if (request.action === 'status') return { providers: subscriptions };
    if (request.action === 'claude-status') {
      const [id, login] =
        [...this.pending].find(([, { connect }]) => connect.sessionKey === request.sessionKey) ?? [];
      // A login that is missing, still open or not accepted for this account all reads as waiting.
      if (login?.outcome !== 'ok') return { ok: true, progress: { state: 'waiting' } };
      this.accept(subscriptions.find(each => each.id === id)!);
      // This way of signing in restarts by itself; after the others the subscription stays
      // unconnected until `opencode:restart` is called.
      this.restart();
      return { ok: true, progress: { state: 'completed' } };
    }
    const subscription = subscriptions.find(({ id }) => id === request.id);
    if (!subscription) return { ok: false, error: 'unknown-provider' };
    const { id, shape } = subscription;
    switch (request.action) {
      case 'start':
        // Keys and pasted codes open nothing in `pending`; they come back whole in a later `key`
        // or `code` request.
        if (shape === 'api-key') return { shape };
        if (shape === 'oauth-code')
          return {
            shape,
            url: 'https://auth.example.com/code',
            instructions: 'Sign in there, then paste the code.',
            methodIndex: 1,
          };
        // Filed under the subscription's own id, which is what `oauth-status` and `oauth-cancel`
        // look for.
        return { ...this.open(id, shape), startedAt: this.core.now() };
      case 'oauth-status': {
        // Everything except `pending` closes the sign-in. Apart from `ok`, the outcome itself
        // serves as the error, so a poll without a start reports `not_started`.
        const outcome = this.pending.get(id)?.outcome ?? 'not_started';
        if (outcome === 'pending') return { state: outcome };
        this.pending.delete(id);
        return outcome === 'ok'
          ? { state: outcome, ...this.accept(subscription) }
          : { state: 'error', error: outcome };
      }
      case 'oauth-cancel':
        return { ok: this.pending.delete(id) };
      case 'code':
      case 'key':
        return ('key' in request ? request.key : request.code).includes('wrong')
          ? { ok: false, error: 'unauthorized' }
          : this.accept(subscription);
      case 'disconnect':
        subscription.connected = false;
        // The provider's whole view goes, with all its accounts and seats, and `restart` builds a
        // new one after the next sign-in.
        state.providers = state.providers.filter(({ provider }) => provider !== subscription.seatProvider);
        this.tell();
        return { ok: true };
    }
  }

  /**
   * Closes the sign-in but doesn't connect yet: it only marks the subscription, and `restart`
   * turns the mark into a connection.
   */
  private accept(subscription: Subscription) {
    this.pending.delete(subscription.id);
    subscription.awaitsRestart = true;
    return { ok: true };
  }

  /** A provider that has seats gets its first one. */
  private restart() {
    for (const subscription of this.core.state.access.subscriptions.filter(each => each.awaitsRestart)) {
      Object.assign(subscription, { connected: true, awaitsRestart: false });
      const provider = subscription.seatProvider;
      // Subscriptions without seats are done once connected, and a provider that already has a
      // view keeps its seats as they are.
      if (!provider || this.viewOf(provider)) continue;
      const seatId = this.core.id('seat');
      // The view has to be in the list before `addSeat` is called, which looks it up there and
      // relies on finding it. The seat's id is named as active in advance.
      this.core.state.providers.push({
        provider,
        mode: 'auto',
        activeSeatId: seatId,
        nextSeatId: seatId,
        accounts: [],
      });
      // `addSeat` returns the object that it stored, so setting `live` here changes the seat in
      // the state.
      this.addSeat(seatId, { provider }).live = true;
    }
    return { ok: true };
  }

  /**
   * Every shape other than `claude-login` gets the device page. Opening again under the same id
   * replaces the earlier login.
   */
  private open(id: string, shape: string | undefined, purpose: Partial<Login> = {}): SeatConnect {
    const connect =
      shape === 'claude-login'
        ? { shape, sessionKey: this.core.id('login'), cwd: '~' }
        : { shape, ...DEVICE_PAGE };
    // The purpose is spread first, so it can't replace the connection or start with an outcome
    // already decided.
    const login: Login = { ...purpose, connect, outcome: 'pending' };
    this.pending.set(id, login);
    // At a pace of 1 the code enters itself after 15 seconds, and at 0 it waits for
    // `enterDeviceCodes`. The timer changes the login object, so it has no effect on a sign-in
    // that was dropped meanwhile. `unref` lets the process end without waiting for it.
    if (shape === 'oauth-auto' && this.core.pace > 0) {
      setTimeout(() => Object.assign(login, { outcome: 'ok' }), DEVICE_PATIENCE_MS * this.core.pace).unref();
    }
    return connect;
  }

  /**
   * The provider's view must exist already. The seat joins the given account if that is found;
   * otherwise it gets an account of its own, named after the outcome.
   */
  private addSeat(id: string, { provider, accountId, outcome }: Partial<Login>): Seat {
    const { accounts } = this.viewOf(provider)!;
    const seat: Seat = {
      id,
      label: 'Noor',
      email: 'noor@example.com',
      status: 'ok',
      conversations: 0,
      windows: [],
    };
    const account = accounts.find(each => each.id === accountId);
    if (account) account.seats.push(seat);
    else
      accounts.push({
        id: this.core.id('account'),
        label: outcome === 'other-org' ? 'Northwind' : 'Noor',
        seats: [seat],
      });
    // Last comes the closing of the login under the seat's id, and the news to the clients, who
    // can then read the finished state.
    this.pending.delete(id);
    this.tell();
    return seat;
  }

  /**
   * Goes by the provider that the seats belong to, which is not the subscription's own id.
   */
  private shapeOf(provider: string) {
    return this.core.state.access.subscriptions.find(({ seatProvider }) => seatProvider === provider)?.shape;
  }

  private viewOf(provider: string | undefined): ProviderView | undefined {
    return this.core.state.providers.find(view => view.provider === provider);
  }

  /**
   * Searches all accounts of the provider, as the seat's account isn't known here. An unknown
   * provider gives undefined, just as an unknown seat does.
   */
  private seatOf({ provider, seatId }: Partial<Login>): Seat | undefined {
    return this.viewOf(provider)
      ?.accounts.flatMap(({ seats }) => seats)
      .find(({ id }) => id === seatId);
  }

  private tell() {
    this.core.send({ kind: 'accounts.updated', payload: {} });
  }

  /** Prints its link in two frames, and takes one line. */
  private readonly login: Launcher = (screen, { sessionKey }) => {
    screen.print(
      `Opening the sign-in page…\r\nIf it does not open, use this link:\r\n\x1b[36m${SIGN_IN_LINK.slice(0, 60)}`,
    );
    // The colour that the first print switched on ends only here, so a reader must join both
    // pieces to get the whole link.
    screen.print(`${SIGN_IN_LINK.slice(60)}\x1b[0m\r\n\r\nPaste the code here > `);
    let typed = '';
    return {
      write: data => {
        typed += data;
        // Input may arrive in pieces, so it is collected until a carriage return ends the line.
        if (!typed.includes('\r')) return;
        // Looked up when the line is complete and not when the screen opens, so a login cancelled
        // in the meantime is refused.
        const login = [...this.pending.values()].find(({ connect }) => connect.sessionKey === sessionKey);
        const accepted = login && !typed.includes('wrong');
        // Writes to the object in `pending`, which is how the client's next status poll learns the
        // result.
        if (accepted) login.outcome = typed.includes('other') ? 'other-org' : 'ok';
        screen.print(accepted ? '\r\nLogin successful.\r\n' : '\r\nLogin failed: invalid code.\r\n');
        screen.exit(accepted ? 0 : 1);
      },
    };
  };

  private readonly installer: Launcher = screen => {
    screen.print('Downloading…\r\n');
    const finish = () => {
      // Read when the install ends, so `installerFails` can still be changed while it runs. The
      // exit code follows it: 1 for a failure, 0 otherwise.
      this.core.state.access.claudeCliInstalled = !this.installerFails;
      screen.print(this.installerFails ? 'No space left on device.\r\n' : 'Installed.\r\n');
      screen.exit(Number(this.installerFails));
    };
    const timer = setTimeout(finish, INSTALL_MS * this.core.pace);
    // Killing the terminal stops the timer, so an interrupted install leaves the status as it was.
    // Typed input is ignored.
    return { write: () => {}, kill: () => clearTimeout(timer) };
  };
}
