// What a server's own sign-in tool says, in whatever words it does.
import { isObject, textField } from '@corvelane/protocol/util/objects';
import { parseJson } from '@corvelane/storage';

/**
 * Stops at quotes and backslashes, so an address quoted inside escaped JSON ends before the
 * closing quote.
 */
const ADDRESS = /https?:\/\/[^\s"'\\]+/;
/**
 * Two wordings, each with its own group, and codes of at least four characters.
 */
const CODE = /enter the code\s+([a-z0-9][a-z0-9-]{3,})|\bcode[:\s]+([a-z0-9][a-z0-9-]{3,})\b/i;

interface DeviceCode {
  readonly message: string;
  readonly success: boolean;
  readonly verificationUrl?: string;
  readonly userCode?: string;
}

export function parseDeviceCode(text: string): DeviceCode {
  const json = parseJson(text);
  const payload = json.ok && isObject(json.value) ? json.value : {};
  const message = textField(payload, 'message') ?? text;
  // The pattern also catches a sentence's full stop or comma: “/device.” loses its dot here.
  const verificationUrl = ADDRESS.exec(message)?.[0].replace(/[.,]$/, '');
  const [, entered, named] = CODE.exec(message) ?? [];
  const userCode = entered ?? named;
  return {
    message,
    success: payload['success'] === true,
    ...(verificationUrl && { verificationUrl }),
    ...(userCode && { userCode }),
  };
}
