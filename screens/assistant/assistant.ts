import type {
  AssistantMessage,
  AssistantSession,
  AssistantStatus,
  SessionWork,
} from '../../contract/assistant.ts';
import { checkAttachmentLimits } from '../../contract/assistant-attachments.ts';
import type { PlanScope } from '../../contract/products/plan.ts';
import { invokeInBackground } from '../kit/command.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { keepEqual } from '../kit/keep-equal.ts';
import { onlyNewest } from '../kit/only-newest.ts';
import { startPolling } from '../kit/polling.ts';
import { readStored, writeStored } from '../kit/storage.ts';
import { NO_LIMIT, READ_LIMIT } from '../kit/time-limit.ts';
import { failureText } from '../kit/ui-report.ts';
import { onWindowEvent } from '../kit/window-events.ts';
import { openProductPlanDialog } from '../plan/new-product-dialog/open-dialog.ts';
import { type AttachmentFile, readAttachmentFile } from '../plan/new-product-dialog/read-file.ts';
import { failureOutcome } from '../plan/open-product/outcomes.ts';
import { readProducts } from '../plan/products.ts';
import { clearAssistantRecords, STILL_DELETING } from './clear-records.ts';
import { planScopeOf } from './meant-part.ts';
import { type PlanOutcome, planPageOf, sendPlanInstruction } from './send-plan-instruction.ts';

/** An instruction for the plan of a product, with what has become of it. The assistant's program has heard of neither. */
export interface PlanTalk {
  session?: string;
  /** The messages that were there before. */
  after: readonly AssistantMessage[];
  instruction: string;
  outcome: PlanOutcome;
}

/** What the seller has entered. */
interface Entered {
  text: string;
  files: readonly AttachmentFile[];
}

export interface AssistantState extends Entered {
  /** The session that is shown. Null until it was read. */
  session: AssistantSession | null;
  /** Newest first. */
  sessions: readonly AssistantSession[];
  messages: readonly AssistantMessage[];
  planTalks: readonly PlanTalk[];
  /** What the assistant wants to write in this session, and what it writes now. */
  work: SessionWork;
  /** The assistant works, also on what somebody else has begun. Until it ends, it takes no instruction. */
  working: boolean;
  /** What has come so far of the answer to the seller's instruction. */
  live: string;
  /** Why the last read has failed; empty when it worked. */
  readFailure: string;
  /** The instruction that has no answer yet. When it fails, it is back in the field. */
  sent: Entered | null;
  /** How the last action has ended, where the seller should know. */
  outcome: PlanOutcome | null;
}

/** The conversation with the assistant. It goes on, and keeps what was entered, while another page is open. */
export interface Assistant extends Followed<AssistantState> {
  /** Reads again and again while the page is shown. Returns the function that ends this. */
  follow(): () => void;
  read(): Promise<void>;
  write(text: string): void;
  /** Adds all of these files, or none. */
  addFiles(files: readonly File[]): Promise<void>;
  removeFile(file: AttachmentFile): void;
  /** Sends what the seller has entered to where it belongs: the chat, or the plan of a product. */
  send(): Promise<void>;
  openSession(id: string): Promise<void>;
  newSession(): Promise<void>;
  /** Deletes a message of the open session, or the attachment at this place in it. */
  remove(message: AssistantMessage, attachment?: number): Promise<void>;
  clearOutcome(): void;
}

const POLL_MS = 1500;
const MOST_MESSAGES = 200;
/** A model may begin late. So an instruction without an answer has as long as any other command. */
const MOST_IDLE_READS = 20;
const NO_WORK: SessionWork = { jobs: [], run: null };

const OPENING: AssistantState = {
  session: null,
  sessions: [],
  messages: [],
  planTalks: [],
  work: NO_WORK,
  working: false,
  live: '',
  readFailure: '',
  text: '',
  files: [],
  sent: null,
  outcome: null,
};

/** The key for what the seller has typed, should the window close before it is sent. */
const TYPED = 'assistant.typed';

const NO_SESSION = '还没有读到会话，请稍后再发送。';
const NOT_ARRIVED = '这条指令没有送到助手，请再发送一次。';
/** An answer writes nothing, so the seller can simply ask again. */
const CHAT_LIMIT = { ...NO_LIMIT, unanswered: '助手中途停下了，请再发送一次。' };

/** An instruction of this page that has no answer yet. */
interface OwnRequest {
  /** An instruction for a plan, as it was typed. It gets into no history, so it must not be lost when the window closes. */
  planWish?: string;
  /** A read has found that the assistant doesn't work on it. */
  noteIdle?(): void;
}

export function createAssistant(): Assistant {
  const { state, subscribe, change } = followedState({ ...OPENING, text: readStored(TYPED) ?? '' });
  subscribe(() => writeStored(TYPED, state().text || own?.planWish || null));
  const reads = onlyNewest();
  /** The session that the next read asks for. */
  let wanted = '';
  let own: OwnRequest | null = null;
  /** Why files were not added. It is settled as soon as others are. */
  let refusedFiles: PlanOutcome | null = null;
  /** What an empty list has led to. Reads overlap, and each of them would make one. */
  let firstSession: Promise<AssistantSession> | null = null;

  async function read(): Promise<void> {
    const isNewest = reads.begin();
    const sent = own;
    try {
      const [status, answer] = await Promise.all([
        invokeInBackground('agent.status', {}, READ_LIMIT),
        invokeInBackground('agent.sessions.list', {}, READ_LIMIT),
      ]);
      if (!isNewest()) return;
      // The seller's own program may answer nothing when there is none.
      const sessions = answer ?? [];
      const listed = sessionOf(status, sessions, wanted);
      // While records are being deleted, the list can be empty for a moment.
      const session = listed ?? (status.busy ? null : await beginFirstSession());
      if (!session || !isNewest()) return;
      const session_id = session.id;
      const [messages, work] = await Promise.all([
        invokeInBackground('agent.history', { session_id, limit: MOST_MESSAGES }, READ_LIMIT),
        invokeInBackground('agent.work.list', { session_id }, READ_LIMIT),
      ]);
      if (!isNewest()) return;
      // Later reads find it in the list, unless the seller has deleted it.
      firstSession = null;
      wanted = session_id;
      const newest: Partial<AssistantState> = {
        session,
        sessions: listed ? sessions : [session, ...sessions],
        messages: messages ?? [],
        work: { ...NO_WORK, ...work },
      };
      change({ ...keepEqual(state(), newest), working: status.running || own !== null, readFailure: '' });
      // What was said stands among the messages now.
      if (!own) change({ live: '', sent: null });
      else if (sent === own && !status.running) own.noteIdle?.();
    } catch (failure) {
      // What is refused comes back into the field. One that stays closed would hold the seller up.
      if (isNewest()) change({ readFailure: failureText(failure), working: own !== null });
    }
  }

  function beginFirstSession(): Promise<AssistantSession> {
    firstSession ??= createSession().catch(failure => {
      firstSession = null;
      throw failure;
    });
    return firstSession;
  }

  async function send(): Promise<void> {
    const { working, text, files } = state();
    const content = text.trim();
    if (working || (!content && files.length === 0)) return;
    const request: OwnRequest = {};
    own = request;
    change({ working: true, live: '', outcome: null });
    let scope: PlanScope | null = null;
    try {
      const products = await readProducts();
      if (own !== request) return;
      scope = planScopeOf(content, products);
      if (scope === 'full') {
        own = null;
        change({ working: false });
        openProductPlanDialog({ content, attachments: files.map(file => ({ ...file })) });
        return;
      }
      if (scope) request.planWish = text;
      // Files aren't sent with an instruction for a plan.
      change({ sent: { text, files: scope ? [] : files }, text: '', files: scope ? files : [] });
      const outcome = scope
        ? await sendPlanInstruction(content, scope, products, live => change({ live }))
        : await chat(content, files, request);
      if (own === request) {
        if (outcome) keepTalk(content, outcome);
        // The seller doesn't want what they were asked about. They can say it in other words.
        else if (scope) change({ text, sent: null });
      }
    } catch (failure) {
      const plan = scope ? { page: planPageOf(scope) } : undefined;
      const { kind, text: reason } = failureOutcome(failure);
      const outcome = { kind, text: `本次指令：${reason}`, plan };
      // A file may have been read only after the instruction had gone.
      const back = [...(state().sent?.files ?? []), ...state().files];
      if (own === request) change({ outcome, text, files: back, sent: null, live: '' });
    }
    if (own !== request) return;
    own = null;
    await read();
  }

  function keepTalk(instruction: string, outcome: PlanOutcome): void {
    const { session, messages: after, planTalks } = state();
    own = null;
    const talk = { session: session?.id, after, instruction, outcome };
    change({ planTalks: [...planTalks, talk], sent: null, live: '', working: false });
  }

  /** On a slow computer, the seller can be faster than it. */
  async function firstRead(): Promise<void> {
    const isOver = () => state().session !== null || state().readFailure !== '';
    if (isOver()) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const end = subscribe(() => isOver() && resolve());
    await promise;
    end();
  }

  /** When the reply is lost, the history tells whether the instruction has arrived. */
  async function chat(content: string, files: readonly AttachmentFile[], request: OwnRequest): Promise<null> {
    await firstRead();
    if (own !== request) return null;
    const session_id = state().session?.id;
    if (!session_id) throw new Error(NO_SESSION);
    // The answer appears here. Another session that was about to open would hide it.
    reads.dropOpen();
    wanted = session_id;
    const before = new Set(state().messages.map(({ id }) => id));
    const news = () => state().messages.filter(({ id }) => !before.has(id));
    const lost = Promise.withResolvers<void>();
    let idleReads = 0;
    request.noteIdle = () => {
      idleReads += 1;
      const isAnswered = news().some(({ role }) => role === 'assistant');
      if (idleReads >= (isAnswered ? 2 : MOST_IDLE_READS)) lost.resolve();
    };
    const attachments = files.map(({ name, data }) => ({ name, data }));
    const stopListening = window.listingApp.onEvent(({ type, text }) => {
      // After everything was deleted, a lost answer is still waited for.
      if (type === 'agent.delta' && own === request) change({ live: state().live + String(text ?? '') });
    });
    const answered = invokeInBackground('agent.chat', { session_id, content, attachments }, CHAT_LIMIT);
    const isLost = await Promise.race([answered.then(() => false), lost.promise.then(() => true)]).finally(
      stopListening,
    );
    const hasArrived = news().some(message => message.role === 'user' && message.content === content);
    if (isLost && !hasArrived) throw new Error(NOT_ARRIVED);
    return null;
  }

  async function openSession(session_id: string): Promise<void> {
    if (state().working) return;
    reads.dropOpen();
    wanted = session_id;
    // What the seller has entered stays: they may have written it before they thought of the other session.
    change({ outcome: null });
    // It only tells the assistant which one was open last. When that fails, the session is open all the same.
    invokeInBackground('agent.sessions.select', { session_id }).catch(() => {});
    await read();
  }

  async function orTell(action: () => Promise<void>): Promise<void> {
    try {
      await action();
    } catch (failure) {
      change({ outcome: failureOutcome(failure) });
    }
  }

  async function remove({ id }: AssistantMessage, index?: number): Promise<void> {
    const session_id = state().session?.id;
    const record =
      index === undefined ? { kind: 'message' as const } : { kind: 'attachment' as const, index };
    change({ outcome: null });
    await orTell(async () => {
      const deleted = await clearAssistantRecords({ action: 'delete', session_id, id, ...record });
      if (deleted === 'open') change({ outcome: { kind: 'warning', text: STILL_DELETING } });
    });
    await read();
  }

  /** Everything was deleted. The seller doesn't want to hear any more how the last instruction has ended. */
  function forget(): void {
    wanted = '';
    own = null;
    firstSession = null;
    change({
      text: '',
      files: [],
      outcome: null,
      sent: null,
      messages: [],
      planTalks: [],
      work: NO_WORK,
      live: '',
    });
  }

  function follow(): () => void {
    const ends = [
      startPolling({ everyMs: () => POLL_MS, read }),
      onWindowEvent('assistant-history-changing', () => reads.dropOpen()),
      onWindowEvent('assistant-records-changed', ({ action }) => {
        reads.dropOpen();
        if (action === 'clear') forget();
        void read();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }

  return {
    state,
    subscribe,
    follow,
    read,
    write: text => change({ text }),
    async addFiles(added) {
      const { files: before } = state();
      await orTell(async () => {
        checkAttachmentLimits(before, added);
        const files = await Promise.all(added.map(readAttachmentFile));
        // Others may have been added while these were read.
        checkAttachmentLimits(state().files, files);
        const { outcome } = state();
        change({ files: [...state().files, ...files], outcome: outcome === refusedFiles ? null : outcome });
        refusedFiles = null;
      });
      if (state().files === before) refusedFiles = state().outcome;
    },
    removeFile: file => change({ files: state().files.filter(other => other !== file) }),
    send,
    openSession,
    newSession: () =>
      orTell(async () => {
        const { id } = await createSession();
        await openSession(id);
      }),
    remove,
    clearOutcome: () => change({ outcome: null }),
  };
}

function createSession(): Promise<AssistantSession> {
  return invokeInBackground('agent.sessions.create', {}, READ_LIMIT);
}

/** The session with running work, else the wanted one, else the one that was open last. */
function sessionOf(
  { running, session_id, current_session_id }: AssistantStatus,
  sessions: readonly AssistantSession[],
  wanted: string,
): AssistantSession | undefined {
  const find = (id: string) => sessions.find(session => session.id === id);
  return find(running ? session_id : wanted) ?? find(current_session_id) ?? sessions[0];
}
