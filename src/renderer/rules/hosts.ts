/** Other people's sites that the page links to or recognises. */

/** Where the Claude CLI sends its user to sign in. */
export const CLAUDE_SIGN_IN_HOST = 'claude.com';
export const CLAUDE_SITE_URL = 'https://claude.ai';
/** Where the catalogue says that a model's weights lie. */
export const MODEL_HUB_HOST = 'huggingface.co';
export const TAILSCALE_INSTALL_URL = 'https://tailscale.com/install.sh';
