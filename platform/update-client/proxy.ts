import { messageOf } from '../failure.ts';
import type { System } from '../system.ts';
import { askWindows } from '../windows-script.ts';

/** Answers nothing for an address that the user's settings exempt, which they name as its own proxy. */
const FIND_PROXY = `
$proxy = [Net.WebRequest]::GetSystemWebProxy().GetProxy($data.address)
if ($proxy -and $proxy -ne [Uri]$data.address) { AnswerText $proxy.AbsoluteUri }
`;

/** The proxy that the user has set for an address, in the form in which an agent takes it. */
export async function userProxy(
  { href }: URL,
  { log, system }: { log(message: string): void; system: System },
): Promise<NodeJS.ProcessEnv> {
  if (system.platform !== 'win32') return system.env;
  try {
    const proxy = await askWindows(FIND_PROXY, { address: href }, { system });
    return { http_proxy: proxy, https_proxy: proxy };
  } catch (error) {
    log(`update-proxy-setting ${messageOf(error)}`);
    return {};
  }
}
