/**
 * Runs in every frame beside its content, before it. Once pressed, a frame may call for the focus for as long as keys
 * reach it, and each call would cost somebody who types elsewhere a letter: so it moves the focus only while it has it.
 */
if (window !== window.top && location.protocol !== 'chrome-extension:') {
  // The policy that keeps a widget from every server says nothing of these.
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) Reflect.deleteProperty(window, name);

  /** A press brings the focus only after its content has heard of it. */
  let isPressed = false;
  const onPress = ({ isTrusted }: Event) => {
    if (!isTrusted) return;
    isPressed = true;
    setTimeout(() => (isPressed = false));
  };
  window.addEventListener('pointerdown', onPress, true);
  for (const owner of [window, HTMLElement.prototype, SVGElement.prototype]) {
    const { focus } = owner;
    owner.focus = function (this: typeof owner, ...options: []) {
      if (isPressed || document.hasFocus()) focus.apply(this, options);
    };
  }
}
