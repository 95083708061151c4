// Part of what makes the page an installable app. It handles no requests, and so caches nothing:
// the local server is always near, and the page must be fresh after an update.
