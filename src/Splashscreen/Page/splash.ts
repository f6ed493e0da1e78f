/**
 * Shows the tip from the page's query, or a fixed one.
 */
const fallbackTip = 'Tip: You can customize these startup tips in src/Splashscreen/tips.json.';

const place = document.getElementById('splash-tip');
if (place) place.textContent = new URLSearchParams(location.search).get('tip') || fallbackTip;
